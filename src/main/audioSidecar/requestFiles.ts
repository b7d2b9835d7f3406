/*
 * Sends requests that carry a plan to the audio host and keeps their lines within the size limit.
 * The two exported senders differ in the plan's member name and in what goes beside it. Both hand
 * over to sendWithFiles, which measures the line, moves the plan and then the setup batch into
 * files if needed, sends, and cleans up.
 */
import { randomUUID } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import {
  type PlaybackPlan,
  type PlaybackPlanEnvelope,
  playbackPlanEnvelopeOf,
  SIDECAR_MAX_NDJSON_LINE_BYTES,
  type SidecarReply,
  type SidecarRequestType,
  validatePlaybackPlanPayloadSize,
} from "@corvane/agent";
import type { SidecarRequestOptions } from "./hostRequests.ts";
import { LOG_TAG } from "./logTag.ts";
import { allocatePlaybackPlanInputPath } from "./paths/playbackPlanInputPath.ts";

// A plan, and the commands that set up an engine for it, may be longer than a request's line. They then go through files,
// which last as long as the request does.

export type SendRequest = <Type extends SidecarRequestType>(
  type: Type,
  payload: object,
  options?: SidecarRequestOptions,
) => Promise<SidecarReply<Type>>;

type PlanRequestType = "install_playback_plan" | "replace_playback_plan";
type OfflineRequestType = "render_offline" | "analyze_offline";

export function sendPlaybackPlan<Type extends PlanRequestType>(
  send: SendRequest,
  userDataPath: string,
  type: Type,
  { plan, envelope }: { plan: PlaybackPlan; envelope: PlaybackPlanEnvelope },
): Promise<SidecarReply<Type>> {
  return sendWithFiles(send, userDataPath, type, playbackPlanEnvelopeOf(envelope), { name: "plan", plan }, {});
}

export function sendOfflineRequest<Type extends OfflineRequestType>(
  send: SendRequest,
  userDataPath: string,
  type: Type,
  { playbackPlan, ...members }: { playbackPlan?: PlaybackPlan },
  options: SidecarRequestOptions,
): Promise<SidecarReply<Type>> {
  // Without a plan only the setup batch can go into a file.
  return sendWithFiles(send, userDataPath, type, members, { name: "playbackPlan", plan: playbackPlan }, options);
}

async function sendWithFiles<Type extends PlanRequestType | OfflineRequestType>(
  send: SendRequest,
  userDataPath: string,
  type: Type,
  payload: object,
  { name, plan }: { name: "plan" | "playbackPlan"; plan?: PlaybackPlan },
  options: SidecarRequestOptions,
): Promise<SidecarReply<Type>> {
  // Settled here, since the id is part of the line that is measured, and send must use the same
  // one.
  const { id = `req-${randomUUID()}` } = options;
  const files: string[] = [];
  const inFile = async (member: string, text: string) => {
    const path = allocatePlaybackPlanInputPath(userDataPath);
    // Noted before the writing, so that a half-written file is removed too.
    files.push(path);
    await writeFile(path, text, { mode: 0o600 });
    return { [`${member}FilePath`]: path };
  };
  const lineBytes = (members: object) => Buffer.byteLength(JSON.stringify({ ...members, id, type }));

  let members: { setupBatch?: unknown } = payload;
  const serialized = new Map<string, string>();
  try {
    if (plan !== undefined) {
      // Written only once, for it can be very large.
      const text = JSON.stringify(plan);
      validatePlaybackPlanPayloadSize(text);
      // The plan's text is added up instead of being serialized again. For "plan" the key with
      // comma, quotes and colon takes 8 bytes, so a text of 1000 bytes adds 1008.
      const memberBytes = `,"${name}":`.length + Buffer.byteLength(text);
      if (lineBytes(members) + memberBytes <= SIDECAR_MAX_NDJSON_LINE_BYTES) serialized.set(name, text);
      else members = { ...members, ...(await inFile(name, text)) };
    }
    // A plan that stays in the line isn't counted here, but then the whole line has already passed
    // the check above. So this only holds if the plan went into a file or there is none.
    if (members.setupBatch !== undefined && lineBytes(members) > SIDECAR_MAX_NDJSON_LINE_BYTES) {
      const { setupBatch, ...rest } = members;
      members = { ...rest, ...(await inFile("setupBatch", JSON.stringify(setupBatch))) };
    }
    // Without the await the files would be removed while the host may still have to read them.
    return await send(type, members, { ...options, id, serialized });
  } finally {
    await Promise.all(files.map(removeQuietly));
  }
}

/**
 * Never rejects, since a failure in the finally block above would replace the request's own
 * result. A file that was never written is no error either.
 */
export async function removeQuietly(file: string): Promise<void> {
  await rm(file, { force: true }).catch((error) => console.debug(LOG_TAG, `"${file}" stays:`, error));
}
