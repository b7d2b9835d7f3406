/*
 * Lists what can be done in the studio as a fixed table: each row says who carries a capability
 * out, how far it is delivered, which tools cover it and where it happens. The table is built
 * once, while the module loads. Two helpers freeze the lists of a row as it is written, a builder
 * makes the rows of the media actions from an action name, and the export freezes the rows and the
 * array around them. Readers therefore share one set of objects that none of them can alter. The
 * rows only describe; nothing here runs a tool.
 */
import { TOOL, type ToolName } from "../toolNames.ts";

/**
 * `readonly` binds the compiler only and is gone at run time, where the freezing further down
 * makes a write fail. Module code is strict, so assigning to a field of a frozen row throws a
 * TypeError. A new field that holds an array or an object needs freezing of its own, because
 * Object.freeze reaches no deeper than the object it is given.
 */
interface StudioCapability {
  /**
   * Has to be unique, or a lookup with `find` would return the first of two rows and hide the
   * other. The part before the dot groups related rows, as in "clips.inspect" and "clips.split".
   * Media rows derive theirs, so "export_mix" becomes "media.export_mix" and keeps its underscore,
   * where the ids written out by hand use hyphens.
   */
  readonly id: string;
  readonly label: string;
  /** Who carries it out: the agent, the user at the agent's request, or the user alone. */
  readonly controlClass: "agent-controlled" | "user-mediated" | "user-only";
  /** How far it is delivered. */
  readonly implementationStatus: "current" | "partial" | "deferred";
  /**
   * Taken over all rows as a set, this has to equal the full list of tool names, so a new tool
   * needs a place in some row. One tool may stand in several rows, as TOOL.edit_device does in
   * those for assignment, parameters and full state. The list is empty in the user-only rows. It
   * can differ from the surfaces below: "tracks.record-monitor" counts TOOL.inspect_project here
   * but not there.
   */
  readonly coveredByTools: readonly ToolName[];
  /** Where it happens: a tool, a media action of one ("request_media_action.import_audio"), or a control of the user. */
  readonly targetSurfaces: readonly string[];
  /**
   * Left out where there is nothing to add. The test names the rows without notes in table order,
   * so adding or removing a note, or reordering those rows, changes what it expects.
   */
  readonly notes?: string;
}

/**
 * Copies before freezing, so the array passed in stays writable for its caller and later changes
 * to it don't reach the row. A shallow freeze is enough, because the elements are strings. Order
 * and duplicates are kept, and an empty list gives an empty frozen array. It has to stand above
 * the table: a const can't be used before its own line has run, so moving it below would throw a
 * ReferenceError when the module loads.
 */
export const tools = (names: readonly ToolName[]): readonly ToolName[] => Object.freeze([...names]);

/**
 * Takes plain strings, because a surface may also be a media action, such as
 * "request_media_action.export_midi", or a control of the user, such as "run.cancel". The price is
 * that the compiler accepts a misspelt surface, while a misspelt tool name is a type error in the
 * function above; writing tools as TOOL constants keeps that check for them.
 */
export const surfaces = (ids: readonly string[]): readonly string[] => Object.freeze([...ids]);

/**
 * Evaluated from top to bottom at load, calls included. The media rows can call their builder
 * although it stands at the end of the module, because function declarations are hoisted. Nothing
 * but the inner lists is frozen yet: the export maps this array to a new one that holds the same
 * row objects, so a later push here wouldn't show outside. A new row changes the totals that the
 * test expects: 39 ids; 28 agent-controlled, 8 user-mediated and 3 user-only; 31 current, 7
 * partial and 1 deferred.
 */
const rows: StudioCapability[] = [
  {
    id: "project.settings",
    label: "Project musical settings (tempo/key/scale/meter)",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.edit_project, TOOL.inspect_project]),
    targetSurfaces: surfaces([TOOL.inspect_project, TOOL.edit_project]),
    notes: `${TOOL.edit_project} is the revision-aware write path of the project settings.`,
  },
  {
    id: "project.grid-loop-master",
    label: "Grid, loop, master/output, broader project metadata",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.edit_project, TOOL.inspect_project]),
    targetSurfaces: surfaces([TOOL.inspect_project, TOOL.edit_project]),
    notes: `${TOOL.edit_project} writes loop, quantization, master volume and project metadata.`,
  },
  {
    id: "tracks.inspect",
    label: "Track identity, mixer summaries, clip summaries",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.inspect_tracks]),
    targetSurfaces: surfaces([TOOL.inspect_tracks]),
    notes: "Compact digests of tracks, mixer and clips.",
  },
  {
    id: "tracks.structure",
    label: "Create/update/reorder/duplicate/delete tracks",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.edit_tracks]),
    targetSurfaces: surfaces([TOOL.edit_tracks]),
    notes: "All five track operations, addressed by qualified track names.",
  },
  {
    id: "tracks.record-monitor",
    label: "Track record arm / monitor controls",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.edit_tracks, TOOL.inspect_tracks, TOOL.inspect_project]),
    targetSurfaces: surfaces([TOOL.edit_tracks, TOOL.inspect_tracks]),
    notes: `The track update of ${TOOL.edit_tracks} carries record arm and monitoring; the inspect tools report them.`,
  },
  {
    id: "clips.inspect",
    label: "Clip metadata and MIDI RavoScript / audio asset summary",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.inspect_clip]),
    targetSurfaces: surfaces([TOOL.inspect_clip]),
    notes: "Clip digests in the standard tool result format, addressed by track name and clip name.",
  },
  {
    id: "clips.arrangement",
    label: "Clip arrangement and Native audio source-time editing",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.edit_arrangement]),
    targetSurfaces: surfaces([TOOL.edit_arrangement]),
    notes:
      "Revision-aware creation (empty MIDI clips only), move, resize, retarget, rename, duplicate and delete, plus audio trim, slip, gain, reverse, fades, crossfade of adjacent clips and peak normalisation.",
  },
  {
    id: "clips.midi-edit",
    label: "MIDI content editing",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.edit_ravoscript, TOOL.transform_midi, TOOL.inspect_clip]),
    targetSurfaces: surfaces([TOOL.edit_ravoscript, TOOL.transform_midi, TOOL.inspect_clip]),
    notes: `Exact replace and replace-all edits, and five deterministic transforms, share one durable clip content replacement guarded by the opaque base snapshot from ${TOOL.inspect_clip}.`,
  },
  {
    id: "clips.split",
    label: "Clip split",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.edit_arrangement]),
    targetSurfaces: surfaces([TOOL.edit_arrangement]),
    notes: `Split is a registered operation of ${TOOL.edit_arrangement}, with the standard source-range rules for audio clips.`,
  },
  {
    id: "device.assign",
    label: "Instrument/device assignment",
    controlClass: "agent-controlled",
    implementationStatus: "partial",
    coveredByTools: tools([TOOL.edit_device, TOOL.inspect_device]),
    targetSurfaces: surfaces([TOOL.edit_device, TOOL.inspect_device]),
  },
  {
    id: "device.params",
    label: "Sampler macros + limited synth fields",
    controlClass: "agent-controlled",
    implementationStatus: "partial",
    coveredByTools: tools([TOOL.edit_device, TOOL.inspect_device]),
    targetSurfaces: surfaces([TOOL.edit_device, TOOL.inspect_device]),
    notes: "Far from the whole Synth v2 state; full coverage is planned.",
  },
  {
    id: "device.full-state",
    label: "Complete device/sampler/Synth v2 state authoring",
    controlClass: "agent-controlled",
    implementationStatus: "partial",
    coveredByTools: tools([TOOL.edit_device, TOOL.inspect_device]),
    targetSurfaces: surfaces([TOOL.edit_device, TOOL.inspect_device]),
    notes: `${TOOL.edit_device} covers assign, path and patch operations, revision-aware, addressed by stable track ids.`,
  },
  {
    id: "device.user-presets",
    label: "Local synth user preset library (list/save/overwrite/rename/duplicate/delete)",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.edit_user_preset]),
    targetSurfaces: surfaces([TOOL.edit_user_preset]),
    notes: `Library operations, not project changes; the assign operation of ${TOOL.edit_device} applies a preset id that the library returns.`,
  },
  {
    id: "effects.static-subset",
    label: "Flat subset of eight insert/send effects",
    controlClass: "agent-controlled",
    implementationStatus: "partial",
    coveredByTools: tools([TOOL.edit_effect_chain, TOOL.inspect_effect_chain]),
    targetSurfaces: surfaces([TOOL.edit_effect_chain, TOOL.inspect_effect_chain]),
  },
  {
    id: "effects.topology-presets",
    label: "Effect topology, routing, presets, full instance params",
    controlClass: "agent-controlled",
    implementationStatus: "partial",
    coveredByTools: tools([TOOL.edit_effect_chain, TOOL.inspect_effect_chain]),
    targetSurfaces: surfaces([TOOL.edit_effect_chain, TOOL.inspect_effect_chain]),
    notes: "Topology, preset and parameter operations addressed by stable effect instance ids.",
  },
  {
    id: "automation.read",
    label: "Automation lane summaries",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.inspect_automation]),
    targetSurfaces: surfaces([TOOL.inspect_automation]),
    notes: "Lane summaries in the standard tool result format.",
  },
  {
    id: "automation.preview-edit",
    label: "Automation lane create + point edits with accept/reject preview",
    controlClass: "agent-controlled",
    implementationStatus: "partial",
    coveredByTools: tools([TOOL.edit_automation]),
    targetSurfaces: surfaces([TOOL.edit_automation]),
    notes: "One tool creates, deletes and enables lanes and edits points.",
  },
  {
    id: "automation.lifecycle-modes",
    label: "Lane delete/toggle/recording mode/target discovery",
    controlClass: "agent-controlled",
    implementationStatus: "partial",
    coveredByTools: tools([TOOL.edit_automation, TOOL.inspect_automation]),
    targetSurfaces: surfaces([TOOL.inspect_automation, TOOL.edit_automation]),
    notes: "One tool covers lane lifecycle, mode and point operations.",
  },
  {
    id: "transport.control",
    label: "Play/stop/seek/loop/audition/metronome/count-in",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.set_transport, TOOL.inspect_transport]),
    targetSurfaces: surfaces([TOOL.set_transport, TOOL.inspect_transport]),
    notes: `${TOOL.set_transport} drives the live transport and stores nothing; ordinary play skips the count-in; results never claim that anything was heard.`,
  },
  {
    id: "transport.inspect",
    label: "Transport/readiness inspection",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.inspect_transport, TOOL.set_transport]),
    targetSurfaces: surfaces([TOOL.inspect_transport, TOOL.set_transport]),
    notes: `Both tools read the same live transport view; the results of ${TOOL.set_transport} leave ids out.`,
  },
  {
    id: "audio.analysis",
    label: "Signal analysis of a clip, track or mix (levels, loudness, stereo, band energies)",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.inspect_audio]),
    targetSurfaces: surfaces([TOOL.inspect_audio]),
    notes: "Measures a captured snapshot locally and never claims listening.",
  },
  {
    id: "audio.generate",
    label: "Generate a sample or bar-aligned loop as a clip on an audio track",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.generate_audio]),
    targetSurfaces: surfaces([TOOL.generate_audio]),
    notes: `Offered only behind its feature switch; one ordinary clip per call; synthesizer one-shots stay with ${TOOL.edit_device}.`,
  },
  mediaAction(
    "import_audio",
    "Import audio",
    "The trusted desktop file picker and the audio import workflow; the asset is registered before a clip refers to it; the model never sees paths.",
  ),
  mediaAction(
    "record_midi",
    "Record MIDI",
    "Explicit device access, start, stop and accept; accepting commits through the durable MIDI boundary; discarding leaves no receipt.",
  ),
  mediaAction(
    "record_audio",
    "Record audio",
    "Captured by the native audio host only, never by the page's own media devices; asset before clip; a cancel after the commit still returns the receipt.",
  ),
  mediaAction(
    "export_midi",
    "Export MIDI",
    "Destination chooser bound to export readiness, and the standard MIDI writer; results carry no paths and no project change receipt.",
  ),
  mediaAction(
    "export_mix",
    "Export mix",
    "Destination chooser bound to export readiness, and an offline render of the mix from the playback plan.",
  ),
  mediaAction(
    "export_stems",
    "Export stems",
    "Directory chooser bound to export readiness, and one stem per track rendered with its device, effects, mixer settings and automation.",
  ),
  mediaAction(
    "export_project_bundle",
    "Export project bundle",
    "Bundle chooser bound to export readiness, and a deterministic archive of the trusted snapshot and its assets; results carry no paths.",
  ),
  {
    id: "assets.catalog-inspect",
    label: "Registered asset catalog inspection (path-free)",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.inspect_assets]),
    targetSurfaces: surfaces([TOOL.inspect_assets]),
    notes: "Metadata, provenance and references of registered assets; no file system paths.",
  },
  {
    id: "export.readiness-inspect",
    label: "Export readiness inspection (engine/assets/range/format)",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.inspect_export_readiness]),
    targetSurfaces: surfaces([TOOL.inspect_export_readiness]),
    notes: `Goes together with the export actions of ${TOOL.request_media_action}: readiness is inspected before exporting.`,
  },
  {
    id: "filesystem.arbitrary",
    label: "Arbitrary filesystem or desktop control",
    controlClass: "user-only",
    implementationStatus: "deferred",
    coveredByTools: tools([]),
    targetSurfaces: surfaces([]),
    notes: "A stated non-goal of the agent.",
  },
  {
    id: "run.cancel",
    label: "Cancel an agent run",
    controlClass: "user-only",
    implementationStatus: "current",
    coveredByTools: tools([]),
    targetSurfaces: surfaces(["run.cancel"]),
    notes: "The square Stop button ends the active run for good; committed changes stay.",
  },
  {
    id: "run.revert",
    label: "Revert an agent run / applied mutations",
    controlClass: "user-only",
    implementationStatus: "current",
    coveredByTools: tools([]),
    targetSurfaces: surfaces(["run.revert"]),
    notes:
      "The Changes panel reverts a turn, or one changed track, from its receipts, newest first, in one local transaction.",
  },
  {
    id: "chat.tasks",
    label: "Ordered task list for multi-step work",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.update_tasks]),
    targetSurfaces: surfaces([TOOL.update_tasks]),
    notes: "Coordination only; it never approves work or authorises changes.",
  },
  {
    id: "chat.ask-question",
    label: "Creator intent questions for consequential creative forks",
    controlClass: "user-mediated",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.ask_question]),
    targetSurfaces: surfaces([TOOL.ask_question]),
    notes:
      "Changes nothing; the page puts the questions to the user and returns the ordered answers to the current run.",
  },
  {
    id: "chat.attachment-read",
    label: "Read MIDI files attached to the chat",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.read_attachment]),
    targetSurfaces: surfaces([TOOL.read_attachment]),
    notes: "Reads an attachment of the chat as RavoScript and never changes the project.",
  },
  {
    id: "chat.attachment-import",
    label: "Import MIDI files attached to the chat into the project",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.import_attachment]),
    targetSurfaces: surfaces([TOOL.import_attachment]),
    notes: "Imports an attachment of the chat as one revertable project change, planned like a manual MIDI import.",
  },
  {
    id: "chat.follow-ups",
    label: "Clickable follow-up suggestions",
    controlClass: "agent-controlled",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.suggest_follow_ups]),
    targetSurfaces: surfaces([TOOL.suggest_follow_ups]),
  },
];

/** What can be done in the studio, and who does it. */
export const STUDIO_CAPABILITY_CLASSIFICATIONS: readonly StudioCapability[] = Object.freeze(
  rows.map((row) => Object.freeze(row)),
);

/** The agent asks for the action; the user carries it out in the action's card. */
function mediaAction(action: string, words: string, notes: string): StudioCapability {
  // Goes into both the label and the surfaces, so the two can't drift apart: "record_midi" gives
  // "request_media_action.record_midi". The parameter `action` is a plain string, so the compiler
  // accepts a misspelt action and the row would still look well formed.
  const surface = `${TOOL.request_media_action}.${action}`;
  // Class and status are the same for every media row; an action that is only partly delivered, or
  // that the agent performs itself, needs a new parameter or a row written out. The surfaces name
  // the tool first and its action second, and the test compares them in that order, whereas the
  // coverage can hold the tool alone, since an action isn't a ToolName. The object is returned
  // unfrozen, with only its two lists frozen, and gets frozen with the other rows at the export.
  return {
    id: `media.${action}`,
    label: `${words} via ${surface}`,
    controlClass: "user-mediated",
    implementationStatus: "current",
    coveredByTools: tools([TOOL.request_media_action]),
    targetSurfaces: surfaces([TOOL.request_media_action, surface]),
    notes,
  };
}
