/*
 * Declares the tool that brings a chat attachment into the project. Two flags work at different
 * points: chatAttachments decides whether the tool is available, and audioAttachments whether its
 * description covers audio as well as MIDI. Both descriptions are assembled from the same
 * sentences below, so an edit to one of those reaches both.
 */
import { importAttachmentInputSchema } from "../attachments/requests.ts";
import { type AgentToolFeatures, defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";
import { ATTACHMENT_ID_LINE } from "./read_attachment.ts";

export const importAttachmentTool = defineTool({
  name: "import_attachment",
  order: 165,
  strategy: "prepare-then-queue",
  writes: "project",
  card: { kind: "mutation", label: "Import attachment", progress: "Importing attachment", summary: "musical" },
  provider: { repairStringifiedFields: ["parts"] },
  inputSchema: importAttachmentInputSchema,
  available: (features) => features.chatAttachments,
  description: importAttachmentDescription,
});

/**
 * Takes effect after loading: the two texts it returns are constants set further down and can't be
 * read before then.
 */
export function importAttachmentDescription({ audioAttachments }: AgentToolFeatures): string {
  return audioAttachments ? ANY_ATTACHMENT : MIDI_ATTACHMENT;
}

/**
 * Names the default layout and says what is overwritten: with trackName, just the first part goes
 * onto that track, and the others get new ones.
 */
const TRACKS_LINE =
  'Without trackName it adds new MIDI tracks: one per part with layout "split" (the default), or a single track with "merge". With trackName the first part goes onto that existing MIDI track at startBeat, replacing only the material it overlaps, and the other parts go onto new tracks below it.';
const PARTS_LINE = "parts picks parts, numbered from 1 as in the attachment's summary.";
/**
 * Has no full stop because both texts go on with a semicolon after it. In 4/4, a startBeat of 16
 * puts the file's first bar at bar 5.
 */
const START_LINE = "startBeat is in quarter notes from the project start, 0 by default";
/**
 * Tempo is chosen by number of notes, the time signature by position: a file with 10 notes at 90
 * and then 200 at 120 gives 120, but keeps its first time signature.
 */
const TIMING_LINE =
  "The project keeps its tempo and time signature, unless it is empty or applyTiming is set: then the tempo that most of the file's notes have applies, with its first time signature. Other tempos and time signatures of the file are not imported; tell the user about them.";
const SOUND_LINE =
  "A new track gets the instrument nearest to what the file names, and drums a kit; the result says which plays each part.";
const RETYPING_LINE = `Never type an attachment's notes again through ${TOOL.edit_ravoscript}.`;

const MIDI_ATTACHMENT = [
  `Import a MIDI attachment of this chat into the project as one revertable change. ${ATTACHMENT_ID_LINE}`,
  TRACKS_LINE,
  `${PARTS_LINE} ${START_LINE}; the file's bar 1 lands on it.`,
  TIMING_LINE,
  SOUND_LINE,
  RETYPING_LINE,
].join("\n");

/**
 * Each shared sentence stands on its own line with the "MIDI:" prefix, so that its rules aren't
 * taken to hold for audio.
 */
const ANY_ATTACHMENT = [
  `Import an attachment of this chat, MIDI or audio, into the project as one revertable change. ${ATTACHMENT_ID_LINE}`,
  `${START_LINE}; the start of the file (bar 1 of a MIDI file) lands on it.`,
  `MIDI: ${TRACKS_LINE}`,
  `MIDI: ${PARTS_LINE}`,
  `MIDI: ${TIMING_LINE}`,
  `MIDI: ${SOUND_LINE}`,
  `MIDI: ${RETYPING_LINE}`,
  `Audio: becomes one clip of the whole file at startBeat, on a new audio track or on the existing audio track named by trackName, replacing only the material it overlaps. It plays at its own speed, is never stretched and never changes the project tempo. parts, layout and applyTiming apply to MIDI only. To use a part of the file, import it without trackName and trim the clip with ${TOOL.edit_arrangement}: on a track with clips, the whole file would take the place of all that it covers. Retarget it only then, once there is room.`,
].join("\n");
