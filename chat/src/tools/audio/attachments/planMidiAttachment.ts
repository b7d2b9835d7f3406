/*
 * Plans the import of a MIDI file in two stages. The slow one runs once: it parses the file, lays
 * its parts out as tracks and chooses an instrument for each. The function it returns is quick and
 * may run again whenever the project has changed; it settles the timing and destination, places
 * the parts and puts together the report and notices. Track parts, devices and placements are
 * lists in the same order, joined by index throughout, so none of them may be filtered or sorted
 * alone.
 */
import {
  type ChatAttachmentData,
  type ImportAttachmentInput,
  type MidiAttachmentImport,
  midiAttachmentPartCount,
} from "@corvane/agent-contracts";
import { formatPresetLabel } from "@corvane/editors/instruments";
import { chooseDevices, isInstrumentComing } from "@corvane/editors/media";
import { isTakeInProject } from "@corvane/editors/recording";
import { type MidiPartSound, resolveMeter } from "@corvane/midi-shared";
import { clampTempoBpm } from "@corvane/page/api";
import {
  decideMidiImportTiming,
  ImportOpsBuilder,
  type PlacedPart,
  planMidiImport,
  resolveImportTiming,
} from "@corvane/page/project/edit";
import {
  importedTrackBaseName,
  type MidiImportLayout,
  midiImportNotices,
  midiImportTrackParts,
} from "@corvane/page/project/read";
import { ImportAttachmentError, TakeRunsError } from "../../results/toolError.ts";
import {
  type AttachmentDestination,
  attachmentDestination,
  importPositionText,
  type PlanAttachmentImport,
} from "./importPlan.ts";
import { attachmentErrorOfFailure, invalidInput, type ResolvedAttachment } from "./resolveToolAttachment.ts";

type MidiAttachment = Extract<ChatAttachmentData, { kind: "midi" }>;

/** Reads the file now, so that the project's queue doesn't wait for it. */
export async function planMidiAttachment(
  attachment: MidiAttachment,
  { client, target }: Pick<ResolvedAttachment<unknown>, "client" | "target">,
  input: ImportAttachmentInput,
  mayDownload: boolean,
): Promise<PlanAttachmentImport> {
  // Repeated part numbers are dropped and the first order is kept: 3, 1, 3 becomes 3, 1. Without a
  // choice this stays undefined, which leaves the option out of the parse call.
  const parts = input.parts && [...new Set(input.parts)];
  const partCount = parts?.length ?? midiAttachmentPartCount(attachment.summary);
  // A file with at most one part is merged without being asked. One part picked by number isn't,
  // unless the input asks for a merge.
  const merge = input.layout === "merge" || (!parts && partCount <= 1);
  const midi = await client.parseMidi(target, { ...(parts && { parts }), merge }).catch((error: unknown) => {
    throw new ImportAttachmentError(attachmentErrorOfFailure(error, attachment));
  });
  // A single note in one part is enough to go on. This stops a file without notes before
  // instruments are chosen, which may download.
  if (!midi.parts.some(({ noteCount }) => noteCount > 0)) {
    throw new ImportAttachmentError(invalidInput(`${attachment.fileName} has no notes to import.`));
  }
  const trackParts = midiImportTrackParts(layoutOf(midi, attachment), importedTrackBaseName(attachment.fileName));
  // Keyed by the part object itself, so the lookup further down has to use the objects of
  // trackParts and not copies of them.
  const lacking = new Map<MidiPartSound, string>();
  const devices = await chooseDevices(trackParts, {
    mayDownload,
    // Of a kit, only the drums that it lacks are told of, once the notes are there.
    onStandIn: (sound, part) => void (part.percussion || lacking.set(part, sound)),
  });
  return (basis) => {
    // Asked inside the plan because a take may have begun while the file was read or instruments
    // were chosen. It stops only an import that is explicitly to set the timing.
    if (input.applyTiming && isTakeInProject()) throw new TakeRunsError();
    const fileTiming = { tempo: clampTempoBpm(midi.tempo), timeSignature: midi.timeSignature };
    const projectTiming = resolveImportTiming(basis);
    // A running take counts as content even when the project has no clips yet.
    const projectHasContent = basis.clips.size > 0 || isTakeInProject();
    const decided = decideMidiImportTiming({ fileTiming, projectTiming, projectHasContent });
    // An explicit false from the input is kept, since only a missing value falls back to the
    // decision.
    const applied = input.applyTiming ?? decided.apply;
    // The builder gets the file's timing only when it is to be applied, and its context then
    // supplies the tempo and meter for the report.
    const builder = new ImportOpsBuilder(basis, applied ? fileTiming : null);
    const destination = attachmentDestination(attachment, input, basis);
    const { startBeat = 0 } = input;
    const placements = planMidiImport(builder, {
      parts: trackParts.map((part, index) => ({ ...part, device: devices[index] })),
      destination,
      startBeat,
      encodedMeter: resolveMeter(midi.timeSignature),
    });
    // A track that had a sound of its own keeps that.
    const chosen = trackParts.flatMap((part, index) => {
      // The track's sound is compared with the chosen device after placing. A part that went onto
      // a track with another preset drops out here, so no notice speaks of an instrument that
      // isn't used.
      const { presetId } = builder.soundOf(placements[index]!.trackId);
      return presetId && presetId === devices[index]?.presetId ? { part, presetId } : [];
    });
    const missing = chosen.flatMap(({ part }) => lacking.get(part) ?? []);
    const silent = chosen.flatMap(({ presetId }) => (isInstrumentComing(presetId) ? [] : formatPresetLabel(presetId)));
    return {
      builder,
      data: describeImport(attachment, midi, { applied, builder, destination, startBeat, placements }),
      notices: [
        ...noticesOf(midi, attachment, builder),
        ...standInNotice(new Set(missing)),
        ...silentNotice(new Set(silent)),
      ],
    };
  };
}

/** What the user is told after an import by hand. */
function noticesOf(midi: MidiAttachmentImport, { fileName }: MidiAttachment, { context }: ImportOpsBuilder) {
  // The notices expect the parts under the name tracks, and counts and flags that the parser left
  // out are filled in.
  const { parts: tracks, skippedNoteCount = 0, changesTempo = false, changesMeter = false } = midi;
  return midiImportNotices(context.tempo, fileName, { ...midi, tracks, skippedNoteCount, changesTempo, changesMeter });
}

function standInNotice(missing: ReadonlySet<string>): string[] {
  if (missing.size === 0) return [];
  return [
    `Not installed: ${[...missing].join(", ")}. Similar sounds play instead. Tell the user, who can download what is missing in "Manage instruments" and then choose it.`,
  ];
}

/** The studio offers the user the download at once, but the agent would report that all plays. */
function silentNotice(missing: ReadonlySet<string>): string[] {
  if (missing.size === 0) return [];
  return [
    `Not installed, with nothing similar to stand in: ${[...missing].join(", ")}. What was to play with it is silent until the user has downloaded it in "Manage instruments": tell them.`,
  ];
}

/** With what plays each part, which the summary tells. */
function layoutOf(midi: MidiAttachmentImport, { summary }: MidiAttachment): MidiImportLayout {
  // Looked up by the part's own index and not by its position, because a choice of parts 2 and 5
  // puts part 5 second in the list.
  const soundOf = (index: number) => {
    const { instrument = "", percussion = false } = summary.parts.find((part) => part.index === index) ?? {};
    return { instrument, percussion };
  };
  // For a merge only the sounds of the parts are passed on, in place of the parts themselves.
  // Otherwise each part keeps its fields and gains its sound.
  return midi.layout === "merge"
    ? { ...midi, parts: midi.parts.map(({ index }) => soundOf(index)) }
    : { ...midi, parts: midi.parts.map((part) => ({ ...part, ...soundOf(part.index) })) };
}

interface PlannedImport {
  readonly applied: boolean;
  readonly builder: ImportOpsBuilder;
  readonly destination: AttachmentDestination;
  readonly startBeat: number;
  readonly placements: readonly PlacedPart[];
}

function describeImport(
  { attachmentId, kind, fileName, summary }: MidiAttachment,
  { layout, parts }: MidiAttachmentImport,
  { applied, builder, destination, startBeat, placements }: PlannedImport,
) {
  const { tempo, timeSignature } = builder.context;
  const listed = parts.flatMap(({ index, name, noteCount }, position) => {
    // Merged parts share the first placement, so they are listed with the same track and clip.
    // Separate parts each take the placement at their own position.
    const placed = placements[layout === "merge" ? 0 : position];
    // A part that has no placement is left out, and so isn't counted in the summary either.
    if (!placed) return [];
    const { trackId, trackName, clipName } = placed;
    return {
      index,
      name,
      noteCount,
      trackName,
      clipName,
      instrument: formatPresetLabel(builder.soundOf(trackId).presetId),
    };
  });
  const { tempoChangeCount: tempos, timeSignatureChangeCount: timeSignatures } = summary;
  // A count of 1 is only the value that the file starts with, so changes are reported from 2 on.
  const hasChanges = tempos > 1 || timeSignatures > 1;
  const count = listed.length === 1 ? "1 part" : `${listed.length} parts`;
  const onto = destinationText(destination, placements);
  // When the timing was applied, the values come from the builder's context, so the tempo told is
  // the one in effect and not the file's unclamped number.
  const timing = applied ? `set tempo to ${tempo} BPM and ${timeSignature}` : "kept project tempo";
  const changes = hasChanges ? " · later tempo and meter changes not imported" : "";
  return {
    attachmentId,
    kind,
    fileName,
    layout,
    startBeat,
    parts: listed,
    timing: { applied, tempo, timeSignature, ...(hasChanges && { fileChanges: { tempos, timeSignatures } }) },
    musicalSummary: `Imported ${count} from ${fileName} onto ${onto} at ${importPositionText(startBeat, timeSignature)} · ${timing}${changes}`,
  };
}

const listText = new Intl.ListFormat("en-GB");

function destinationText({ kind }: AttachmentDestination, placements: readonly PlacedPart[]): string {
  const names = placements.map(({ trackName }) => trackName);
  // For an existing track, splice takes its name off the front, and what remains in names are the
  // new tracks. Bass, Keys and Pad become "Bass and new tracks Keys and Pad"; for a new-track
  // destination all three are listed as new.
  const existing = kind === "into-track" ? names.splice(0, 1) : [];
  const added = names.length > 0 ? [`new track${names.length > 1 ? "s" : ""} ${listText.format(names)}`] : [];
  return [...existing, ...added].join(" and ");
}
