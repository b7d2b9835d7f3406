/*
 * Describes one clip found by track and clip name: its place and length, then an audio clip's edit
 * state and asset, or a MIDI clip's text if asked for. The text comes with a base snapshot token,
 * and making that token is the only wait here. What was read before the wait is therefore compared
 * with the project afterwards, and the text goes out only if it and the clip's version still
 * match. Names are resolved once; after the wait the clip is found again by its id.
 */
import { inspectClipInputSchema } from "@corvane/agent-contracts";
import { type AgentProjectSnapshot, isAudioClip, isProjectClip } from "@corvane/page/project/read";
import { type ClipRecord, resolveClipByName } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { mintBaseSnapshot } from "../midi/baseSnapshots.ts";
import { clipTextWindow, describeHeardBars } from "../midi/clipTextWindow.ts";
import { audioStateDigest } from "../results/audioStateDigest.ts";
import { failureToolResult, sortToolWarnings, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolError, ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { buildToolProjectState, viewOf } from "../toolProjectState.ts";
import {
  adaptInspectToolRun,
  beginInspectTool,
  checkInspectToolGeneration,
  type InspectToolContext,
} from "./inspectCall.ts";
import { collectOmissions } from "./omissions.ts";

export const inspectClipToolEntry = defineClientTool({
  tool: "inspect_clip",
  run: adaptInspectToolRun(inspectClipInputSchema, runInspectClip),
  results: inspectToolResults,
});

type InspectClipInput = z.infer<typeof inspectClipInputSchema>;

export async function runInspectClip(
  input: InspectClipInput,
  context: InspectToolContext,
): Promise<ToolResultEnvelope> {
  const begin = beginInspectTool(context, "inspect.clip");
  const fail = (error: ToolError) => failureToolResult(error, begin.envelopeBase);
  const snapshot = context.port.getSnapshot();
  const found = findNamedClip(input, snapshot);
  if (!found.ok) return fail(notFound(found.message));

  const { clip, trackName } = found;
  const trackKind = snapshot.entities.tracks.get(clip.trackId)?.trackKind ?? "midi";
  const compact = {
    projectRevision: begin.workingGeneration,
    trackName,
    clipName: clip.name,
    name: clip.name,
    trackKind,
    startBeat: clip.startBeat,
    lengthBeats: clip.lengthBeats,
    contentOffsetBeats: clip.contentOffsetBeats,
    version: clip.version,
  };
  // Audio clips and unexpanded clips are answered before the wait, from a single snapshot, so they
  // don't need the checks further down.
  if (isAudioClip(viewOf(snapshot), clip.id)) {
    const { digest, warnings } = audioClipDigest(clip, trackName, snapshot, input.includeRavoscript === true);
    const data = { ...compact, expansion: "compact", ...digest };
    return successToolResult(data, begin.envelopeBase, { warnings: sortToolWarnings(warnings) });
  }
  if (!input.includeRavoscript) return successToolResult({ ...compact, expansion: "compact" }, begin.envelopeBase);

  const { ravoscript } = clip;
  // A missing or blank signature counts as 4/4, and " 3/4 " becomes "3/4". The window, the heard
  // bars and the token all take this one value, so they count bars alike.
  const timeSignature = snapshot.activeCompositionSettings?.timeSignature?.trim() || "4/4";
  const read = clipTextWindow(clip, timeSignature, input.bars);
  // The agent may come back to this text when the song has another time signature.
  const place = { timeSignature, ...pickDefined({ heardBars: describeHeardBars(clip, timeSignature) }) };
  // A window that names its `shownBars` counts as a partial read. The token is still made from the
  // whole `ravoscript`, with this flag passed along.
  const isPartlyRead = read.shownBars !== undefined;
  const baseSnapshot = await mintBaseSnapshot(
    snapshot.projectId,
    clip.id,
    clip.version,
    ravoscript,
    timeSignature,
    isPartlyRead,
  );
  // The clip may have changed meanwhile; then the text and the token would belong to two versions of it.
  const generation = checkInspectToolGeneration(begin, context);
  if (!generation.ok) return generation.result;
  // `clip` belongs to the snapshot taken before the wait, so it is looked up afresh. A clip that
  // has left the project meanwhile is answered as not found, which isn't retryable.
  const now = context.port.getSnapshot();
  const live = isProjectClip(viewOf(now), clip.id) ? now.entities.clips.get(clip.id) : undefined;
  if (!live) return fail(notFound(`Clip not found: ${trackName} / ${clip.name}`));
  // Text is compared before version, so a clip whose text changed while it went from version 3 to
  // 4 is reported as changed text. A new version with the same text is a conflict too, because the
  // token was made for the old one.
  if (live.ravoscript !== ravoscript) return fail(changedWhileMinting("Committed RavoScript"));
  if (live.version !== clip.version) return fail(changedWhileMinting("Clip version"));
  const data = { ...compact, expansion: "expanded_midi", ...place, ...read, baseSnapshot };
  return successToolResult(data, begin.envelopeBase);
}

const notFound = (message: string): ToolError => ({ code: "ENTITY_NOT_FOUND", message, retryable: false });

/**
 * Retryable, unlike `notFound`: a new inspection reads the clip's present state and makes a token
 * for that.
 */
const changedWhileMinting = (what: string): ToolError => ({
  code: "REVISION_CONFLICT",
  message: `${what} changed while minting baseSnapshot. Re-inspect and retry.`,
  retryable: true,
});

type NamedClip =
  | { readonly ok: true; readonly clip: ClipRecord; readonly trackName: string }
  | { readonly ok: false; readonly message: string };

/**
 * Both names are needed, and one made of spaces only counts as missing. The lookup gets them
 * untrimmed. The answer carries the track's own name, or the trimmed input if the track isn't in
 * the list.
 */
function findNamedClip({ trackName, clipName }: InspectClipInput, snapshot: AgentProjectSnapshot): NamedClip {
  if (!trackName?.trim() || !clipName?.trim()) {
    return { ok: false, message: "Provide trackName + clipName to inspect a clip." };
  }
  const { tracks, clips } = buildToolProjectState(snapshot);
  const found = resolveClipByName(tracks, clips, { trackName, clipName });
  if (!found.ok) return found;
  const track = tracks.find(({ id }) => id === found.entity.trackId);
  return { ok: true, clip: found.entity, trackName: track?.name ?? trackName.trim() };
}

/**
 * Gaps are recorded, not treated as failures, and they add up: a clip without an asset, asked for
 * its text, gets one omission for `asset` and one for `ravoscript`. The two about the edit state
 * exclude each other.
 */
function audioClipDigest(
  clip: ClipRecord,
  trackName: string,
  { entities }: AgentProjectSnapshot,
  wantsRavoscript: boolean,
) {
  const name = `${trackName} / ${clip.name}`;
  const missing = collectOmissions();
  const { asset } = clip;
  // The next clip is looked up in the same snapshot. When the clip names a crossfade but the
  // digest comes back without one, the second branch says so, or the agent would take the clip to
  // have none.
  const audioState = audioStateDigest(clip, (id) => entities.clips.get(id));
  if (!audioState) {
    missing.omit(
      "audioState",
      "FIELD_OMITTED",
      "Audio edit state is unavailable on the current project snapshot.",
      `Audio clip ${name} has no source-time edit state.`,
    );
  } else if (clip.audioState?.crossfadeToNext && !audioState.crossfadeToNext) {
    missing.omit(
      "audioState.crossfadeToNext",
      "FIELD_OMITTED",
      "The referenced next audio clip is unavailable on the current project snapshot.",
      `Audio clip ${name} has an unresolved crossfade target.`,
    );
  }
  if (!asset) {
    missing.omit(
      "asset",
      "FIELD_OMITTED",
      "Audio clip has no registered asset reference on the current snapshot.",
      `Audio clip ${name} has no registered asset reference.`,
    );
  }
  if (wantsRavoscript) {
    missing.omit(
      "ravoscript",
      "UNSUPPORTED_MODEL_LIMITATION",
      "Audio clips do not expose RavoScript content.",
      `Clip ${name} is audio-backed; RavoScript expansion is not applicable.`,
    );
  }
  const digest = {
    ...pickDefined({ audioState, asset: asset ? { ...asset } : undefined }),
    ...missing.fields(),
  };
  return { digest, warnings: missing.warnings };
}
