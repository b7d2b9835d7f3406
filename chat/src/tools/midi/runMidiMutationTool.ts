/*
 * Edits the notes of one clip by a script patch or a transform, and commits the outcome as one
 * clip.content.replace operation. The snapshot token is checked against the clip as it stands, the
 * edited text is normalized and given a length that fits before the next clip, and only then does
 * the port get the operation. A different clip, version or text found between these steps refuses
 * the edit as stale. Behind the commit nothing may look like a failure any more, so errors in
 * telling the result become a plainer result.
 */
import { isFaderDown } from "@corvane/editors/automation";
import {
  applyMidiTransform,
  applyRavoScriptPatch,
  endNotesBy,
  exactGridBeats,
  normalizeRavoScript,
  normalizeRavoScriptLines,
  SHORTEST_EDITED_PIECE_BEATS,
  TEXT_ROUNDING_BEATS,
} from "@corvane/midi-shared";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { lengthAfterScriptEdit, trackDeviceKind } from "@corvane/page/project/read";
import {
  applyProjectOperations,
  type ClipRecord,
  decodeEntityVersion,
  type EngineProjectSnapshot,
  isAudioTrack,
  nextEntityVersion,
  type ProjectOperation,
  resolveClipByName,
  type TrackRecord,
  unwrapNameResolution,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { overfullTracks } from "../edit/overfullTracks.ts";
import type { EditOptions } from "../edit/runProjectEdit.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { type ReceiptOutcome, stateAfterCommit } from "../results/receiptNames.ts";
import { throwIfToolCancelled } from "../toolCancellation.ts";
import { buildToolProjectState } from "../toolProjectState.ts";
import { type BaseSnapshotClaims, verifyBaseSnapshot } from "./baseSnapshots.ts";
import { BROKEN_OFF_BY_NEXT_CLIP, brokenOffNotes, notesCutByClip } from "./brokenOffNotes.ts";
import { editablePart, inBarOrder } from "./clipTextWindow.ts";
import { throwMidiMutationError } from "./midiMutationError.ts";
import {
  committedMidiResult,
  type MidiEditTool,
  type MidiMutationExtras,
  replayedMidiResult,
  SILENT_CHORDS,
  unenrichedMidiResult,
} from "./midiMutationResults.ts";
import { whyLineIsMisread } from "./misreadLine.ts";

/**
 * The operations stay unknown here: code that looks into one asks isRecord first, and the patch or
 * transform judges the rest.
 */
interface MidiMutationInput {
  readonly trackName: string;
  readonly clipName: string;
  readonly baseSnapshot: string;
  readonly operations: readonly unknown[];
}

/**
 * Changes the notes of one clip, and only as the agent has read them. The user may edit meanwhile: the clip is looked up
 * anew after every wait.
 */
export async function runMidiMutationTool(
  tool: MidiEditTool,
  input: MidiMutationInput,
  port: ProjectToolPort,
  { clientOpId, isCurrent }: EditOptions,
): Promise<ReceiptOutcome> {
  // A repeated call must be answered before the snapshot is looked at: its own first commit has
  // changed the clip, so the old token would no longer fit.
  const earlier = clientOpId && (await port.replayProjectMutation?.(clientOpId));
  if (earlier) return replayedOutcome(tool, earlier);

  throwIfToolCancelled(isCurrent);
  const selected = findClip(port, input);
  // Either sign is enough: a clip with an asset is refused on a track of another kind too.
  if (isAudioTrack(selected.track) || selected.clip.asset) {
    throwMidiMutationError(
      `${tool} cannot modify audio clips. Use edit_arrangement for audio layout only.`,
      "AUDIO_CLIP",
    );
  }
  // The claims are dropped here, as the clip may change during this very wait. Those of the second
  // check count.
  await requireFreshSnapshot(input.baseSnapshot, selected);

  throwIfToolCancelled(isCurrent);
  const verified = findClip(port, input);
  // The same names may lead to another clip by now, for instance after a rename, and its notes
  // were not the ones read.
  if (verified.clip.id !== selected.clip.id) {
    const clip = `"${input.trackName}" / "${input.clipName}"`;
    refuseStale(`Clip selector changed during baseSnapshot verification for ${clip}.`);
  }
  if (verified.clip.version !== selected.clip.version) {
    refuseStale("Clip version changed during baseSnapshot verification.");
  }
  // The token also covers the meter and both names, which the two comparisons above leave out, so
  // it is checked against the new lookup as well.
  const { isPartlyRead } = await requireFreshSnapshot(input.baseSnapshot, verified);
  if (isPartlyRead && input.operations.some((operation) => isRecord(operation) && operation.op === "replace_all")) {
    throwMidiMutationError(PARTLY_READ, "PATCH_FAILED");
  }
  const { clip, track, state } = verified;
  const { operation, after, meter, leftOutCount, brokenOff } = buildClipEdit(tool, input.operations, verified);
  // A trial on the local state, whose result is dropped: if the operation can't be applied, it
  // throws here, before anything is sent.
  applyProjectOperations(state, [operation]);

  throwIfToolCancelled(isCurrent);
  // The second check was a wait too, so the edit is compared once more with the clip it was built
  // from. From here to the port call there must be no await, or this comparison would say nothing
  // about the state that is changed.
  const live = findClip(port, input).clip;
  if (live.id !== clip.id || live.version !== clip.version) refuseStale("Clip state changed before durable apply.");
  if (live.ravoscript !== clip.ravoscript) refuseStale("Committed RavoScript changed before durable apply.");
  const receipt = await port.applyProjectOperations({
    operations: [operation],
    expectedWorkingGeneration: port.getWorkingGeneration(),
    ...(clientOpId && { clientOpId }),
    originatingTool: tool,
  });
  // An idempotent receipt stands for an earlier commit, so the text and length worked out above
  // needn't be what it holds. The result is told from the receipt instead.
  if (receipt.idempotent) return replayedOutcome(tool, receipt);

  // The version is taken from the receipt's snapshot of the clip, and counted on from the edited
  // one only where the receipt has none.
  const extras = await tellCommitted(tool, () =>
    committedMidiResult(tool, {
      projectId: state.projectId,
      clip,
      track,
      isOutsideSolo: !track.solo && state.tracks.some(({ solo }) => solo),
      isFaderDown: isFaderDown(track, state.automationLanes ?? []),
      lanes: state.automationLanes ?? [],
      meter,
      after,
      lengthBeats: operation.lengthBeats,
      leftOutCount,
      brokenOff,
      besideBeats: notesBesideBeats(input.operations, clip),
      overfull: overfullTracks(receipt, stateAfterCommit(port, state)),
      isPartlyRead,
      version:
        decodeEntityVersion(receipt.revert.afterSnapshots.clips[clip.id]?.version) ?? nextEntityVersion(clip.version),
    }),
  );
  return { receipt, extras };
}

async function replayedOutcome(tool: MidiEditTool, receipt: ProjectMutationReceipt): Promise<ReceiptOutcome> {
  // This stays outside tellCommitted, whose catch would turn a receipt of another tool into a
  // success.
  assertMidiReceiptBinding(tool, receipt);
  return { receipt, extras: await tellCommitted(tool, () => replayedMidiResult(tool, receipt)) };
}

/** The change stands: called a failure, it would be made a second time. */
async function tellCommitted(
  tool: MidiEditTool,
  tell: () => MidiMutationExtras | Promise<MidiMutationExtras>,
): Promise<MidiMutationExtras> {
  try {
    // The await is needed: a promise returned without it would reject outside this try, and the
    // commit would be told as a failure.
    return await tell();
  } catch (error) {
    return unenrichedMidiResult(tool, error);
  }
}

/** The id of a call may name a change that another tool has made. */
export function assertMidiReceiptBinding(
  tool: MidiEditTool,
  { originatingTool, ops }: Pick<ProjectMutationReceipt, "originatingTool" | "ops">,
): void {
  if (!originatingTool) {
    throwMidiMutationError(
      `clientOpId has no originating tool binding for "${tool}". Use a fresh tool call id.`,
      "INVALID_INPUT",
    );
  }
  if (originatingTool !== tool) {
    throwMidiMutationError(
      `clientOpId belongs to tool "${originatingTool}", not "${tool}". Use a fresh tool call id.`,
      "INVALID_INPUT",
    );
  }
  // Exactly one operation is asked for, so an empty list is refused as well as a longer one.
  if (ops.length !== 1 || ops[0]?.type !== "clip.content.replace") {
    throwMidiMutationError(
      `clientOpId does not bind to a single clip.content.replace MIDI mutation for "${tool}".`,
      "INVALID_INPUT",
    );
  }
}

/**
 * All three come from one snapshot and belong together; after a wait they must be found again as a
 * set.
 */
interface FoundClip {
  readonly clip: ClipRecord;
  readonly track: TrackRecord;
  readonly state: EngineProjectSnapshot;
}

function findClip(port: ProjectToolPort, names: Pick<MidiMutationInput, "trackName" | "clipName">): FoundClip {
  const state = buildToolProjectState(port.getSnapshot());
  const { entity: clip } = unwrapNameResolution(resolveClipByName(state.tracks, state.clips, names));
  return { clip, track: state.tracks.find(({ id }) => id === clip.trackId)!, state };
}

const refuseStale = (reason: string): never =>
  throwMidiMutationError(`${reason} Re-inspect and retry.`, "SNAPSHOT_STALE");

const PARTLY_READ =
  "You have read only some bars of this clip, and replace_all would delete the others. Use replace, or read the clip without bars. To write a long clip anew, create another one.";

/**
 * A refusal keeps the verdict's own code and message, and doesn't become a general stale error.
 */
async function requireFreshSnapshot(token: string, { clip, track, state }: FoundClip): Promise<BaseSnapshotClaims> {
  const verdict = await verifyBaseSnapshot(token, {
    projectId: state.projectId,
    clipId: clip.id,
    clipVersion: clip.version,
    source: clip.ravoscript,
    timeSignature: meterOf(state),
    trackName: track.name,
    clipName: clip.name,
  });
  return verdict.ok ? verdict.claims : throwMidiMutationError(verdict.message, verdict.code);
}

/**
 * With || a blank signature falls back to 4/4 too, where ?? would let the empty text through.
 * Token check and edit both take the meter from here, so they can't differ.
 */
const meterOf = ({ project }: EngineProjectSnapshot): string => project.timeSignature?.trim() || "4/4";

function buildClipEdit(tool: MidiEditTool, operations: readonly unknown[], { clip, track, state }: FoundClip) {
  const meter = meterOf(state);
  const { source: edited, meant } = editWithinClip(tool, clip, operations, meter);
  const misread = whyLineIsMisread(edited, clip.ravoscript, meter);
  if (misread) throwMidiMutationError(misread, "PATCH_FAILED");
  // Notes that the text has left out until now mustn't come back.
  const isWhole = normalizeRavoScript(clip.ravoscript, meter) === clip.ravoscript;
  // Undefined leaves the normalizer's own default in place; the shorter limit is for a clip whose
  // text was in normal form already.
  const { source: after, lineMap } = normalizeRavoScriptLines(
    edited,
    meter,
    isWhole ? SHORTEST_EDITED_PIECE_BEATS : undefined,
  );
  // The clip grows up to the next one, but is never made shorter than it was by a near neighbour.
  // At beat 8 with 4 beats, the next clip at 16 and notes that need 12, it gets min(12, max(4, 8))
  // = 8. With the next clip at 10 it keeps its 4, as max(4, 2) is 4.
  const fittingLength = lengthAfterScriptEdit(clip, clip.ravoscript, after, meter);
  const nextStartBeat = nextClipStart(clip, state);
  const lengthBeats = Math.min(fittingLength, Math.max(clip.lengthBeats, nextStartBeat - clip.startBeat));
  const operation = {
    type: "clip.content.replace" as const,
    clipId: clip.id,
    expectedVersion: clip.version,
    ravoscript: after,
    lengthBeats,
  } satisfies ProjectOperation;
  // Lines of the edited text that have no entry in the map: 10 lines and 8 entries make 2.
  const leftOutCount = edited.split("\n").length - lineMap.size;
  const isDrums = trackDeviceKind(track) === "drums";
  // If the next clip has held the length back, that one message replaces the search for single cut
  // notes. Drum tracks always take the search, and skip the notes broken off by others of their
  // pitch.
  const brokenOff = [
    ...(lengthBeats < fittingLength && !isDrums
      ? [BROKEN_OFF_BY_NEXT_CLIP]
      : notesCutByClip(clip, { lengthBeats, nextStartBeat, isDrums }, meant, meter)),
    ...(isDrums ? [] : brokenOffNotes(meant, after, meter)),
  ];
  return { operation, after, meter, leftOutCount, brokenOff };
}

/** Infinite behind the track's last clip. */
function nextClipStart({ trackId, startBeat }: ClipRecord, { clips }: EngineProjectSnapshot): number {
  // A clip that begins on the same beat doesn't count as later, or there would be no room at all.
  const later = clips.filter((clip) => clip.trackId === trackId && clip.startBeat > startBeat);
  return later.reduce((earliest, clip) => Math.min(earliest, clip.startBeat), Number.POSITIVE_INFINITY);
}

interface EditedText {
  readonly source: string;
  /** The same with notes that reach into the next one of their pitch, which a transform has cut already. */
  readonly meant: string;
}

/** Notes that were only moved a little may ring over the clip's end, and a loop would become a bar longer for that. */
function editWithinClip(
  tool: MidiEditTool,
  clip: ClipRecord,
  operations: readonly unknown[],
  meter: string,
): EditedText {
  const edited = editSource(tool, clip, operations, meter);
  // One operation of another kind among them is enough to let the clip grow.
  const isRetimed =
    tool === "transform_midi" &&
    operations.every((operation) => isRecord(operation) && RETIMING.has(operation.op as string));
  if (!isRetimed) return edited;
  // Counted in the beats of the text, not of the song: an offset of 2 and a length of 8 end at 10.
  const end = clip.contentOffsetBeats + clip.lengthBeats;
  // What was cut off before stays whole: the clip may be drawn out again.
  const isWhole = endNotesBy(clip.ravoscript, end + TEXT_ROUNDING_BEATS, meter) === clip.ravoscript;
  if (!isWhole) return edited;
  return { source: endNotesBy(edited.source, end, meter), meant: endNotesBy(edited.meant, end, meter) };
}

const RETIMING: ReadonlySet<string> = new Set(["humanize", "quantize", "transpose"]);

/** A clip that was moved by an eighth begins between two beats of the song, and so does the grid of its notes. */
function notesBesideBeats(
  operations: readonly unknown[],
  { startBeat, contentOffsetBeats }: ClipRecord,
  way = "write them there with edit_ravoscript, from what you read before",
): string[] {
  // The beat of the song at which the text's own count begins, even if the clip shows only a later
  // part: a start at 5 with an offset of 0.5 gives 4.5.
  const textStart = startBeat - contentOffsetBeats;
  const isLineOf = (gridBeats: number) =>
    Math.abs(textStart - Math.round(textStart / gridBeats) * gridBeats) < TEXT_ROUNDING_BEATS;
  // Only a grid that misses the start of the text matters. For a start at 4.5, a grid of 1 is 0.5
  // away from its nearest line, while a grid of 0.5 meets it exactly.
  const isBeside = (operation: unknown) =>
    isRecord(operation) && operation.op === "quantize" && !isLineOf(exactGridBeats(Number(operation.gridBeats)));
  if (isLineOf(1) || !operations.some(isBeside)) return [];
  // The nearer side is told: for 4.25 the distances are 0.25 and 0.75, so the song's beats lie
  // 0.25 before. At 0.5 both are equal and it says behind.
  const [before, behind] = [textStart - Math.floor(textStart), Math.ceil(textStart) - textStart];
  const place = `${Number(Math.min(before, behind).toFixed(3))} quarter notes ${before < behind ? "before" : "behind"}`;
  return [
    `The notes aren't on the song's beats: quantize counts from the start of the text, and the song's beats lie ${place} those of the text. If the notes are to be on them, ${way}.`,
  ];
}

const MAX_TOLD_ISSUES = 6;

function editSource(tool: MidiEditTool, clip: ClipRecord, operations: readonly unknown[], meter: string): EditedText {
  const options = { meter, toolName: tool };
  const isPatch = tool === "edit_ravoscript";
  const { text, rest } = editablePart(clip, meter);
  // Only the editable part is changed; the rest is put back below it unchanged, so the tools never
  // see it.
  const result = isPatch
    ? patchAsRead(text, operations, options)
    : applyMidiTransform(withoutEmptyLines(text), operations, {
        ...options,
        snapshotId: `midi:${clip.id}:v${clip.version}`,
      });
  if (result.ok) {
    const whole = (text: string) => (rest ? `${text}\n${rest}` : text);
    // Where the result has no text of its own for meant, the source serves as both.
    const { source, meant = source }: { source: string; meant?: string } = result;
    return { source: whole(source), meant: whole(meant) };
  }

  const issues = result.errors
    .slice(0, MAX_TOLD_ISSUES)
    .map(({ code, path, message }) => `${code} at ${path}: ${message}`);
  // All errors are searched, also those beyond the ones told, and the order of ADVICE decides
  // between several that fit.
  const advice = ADVICE.find(([about]) => result.errors.some(({ message }) => about.test(message)))?.[1];
  const reason = `${tool} rejected: ${issues.join("; ")}${advice ? `. ${advice}` : ""}`;
  // The first error alone sets the code, while the message lists up to six.
  switch (result.errors[0]?.code) {
    case "no_op":
      // They may be in place in their own text alone.
      return throwMidiMutationError(
        [reason, ...notesBesideBeats(operations, clip, "move the clip there with edit_arrangement")].join(". "),
        "NO_OP",
      );
    case "unsupported_content":
      return throwMidiMutationError(reason, "UNSUPPORTED_CONTENT");
    // For a patch this counts as a failed patch; only a transform reports a stale snapshot.
    case "stale_snapshot":
      return throwMidiMutationError(reason, isPatch ? "PATCH_FAILED" : "SNAPSHOT_STALE");
    default:
      return throwMidiMutationError(reason, isPatch ? "PATCH_FAILED" : "TRANSFORM_FAILED");
  }
}

/** What the agent has read may be the whole text, or single bars. */
function patchAsRead(text: string, operations: readonly unknown[], options: { meter: string; toolName: string }) {
  const patched = applyRavoScriptPatch(text, operations, options);
  // Another order of lines can only help where a text to replace wasn't found; other errors are
  // returned at once.
  if (patched.ok || patched.errors.every(({ code }) => code !== "missing_match")) return patched;
  // If this second try succeeds, the clip's text stays in bar order. If it fails too, the errors
  // of the first are told, which speak of the text as it is stored.
  const inOrder = applyRavoScriptPatch(inBarOrder(text, options.meter), operations, options);
  return inOrder.ok ? inOrder : patched;
}

/** By what the first fitting issue says. */
const ADVICE: readonly (readonly [RegExp, string])[] = [
  // A better chord name would be taken, and not be heard.
  [/^Invalid chord name/, SILENT_CHORDS],
  [
    /same-pitch\/onset collisions$/,
    "Notes of one pitch would begin together: take a finer grid, or delete all but one of them with edit_ravoscript first.",
  ],
  [
    /^startBeats must be a finite number|would begin before beat 0$/,
    "No note can begin before its clip, at 1:1. For an upbeat, move the clip to an earlier beat with edit_arrangement, and write its notes from there.",
  ],
];

/** A transform refuses what it would lose, and an empty line is nothing to lose. Every recorded take ends with one. */
const withoutEmptyLines = (script: string): string =>
  script
    .split("\n")
    .filter((line) => line.trim())
    .join("\n");
