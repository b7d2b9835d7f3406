/*
 * Describes the tool that drives playback for the moment, marked as ephemeral because the project
 * isn't written. The input is checked by the schema in transportInput.ts; the text sends lasting
 * loop changes to edit_project and reads of the state to inspect_transport.
 */
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";
import { setTransportInputSchema } from "../transport/transportInput.ts";

/**
 * tempo and runCountIn are also refused by the strict input shapes, not just by the text. play and
 * audition answer at their start, so a second one in the same turn would cut off the first.
 */
export const setTransportTool = defineTool({
  name: "set_transport",
  order: 150,
  strategy: "unqueued",
  writes: "ephemeral",
  card: { kind: "custom", label: "Set transport", progress: "Setting transport" },
  inputSchema: setTransportInputSchema,
  description: [
    "Control the transport for the moment: play, stop, seek, loop, audition, metronome and count-in. This is ephemeral and does not write the project.",
    `Change persistent loop settings with ${TOOL.edit_project}. An ordinary play does not run the count-in.`,
    "play and audition answer when they begin, not when they have ended, and the next one breaks them off: let one thing be heard in a turn, and ask the person to say when they want the next.",
    "An audition plays once, also within a loop: for one track again and again, solo it and play the loop.",
    "The metronome isn't in exported files: write a click for them on a track of its own.",
    "Never pass UUIDs, runCountIn, tempo or persistent loop fields.",
    `Read the transport's state with ${TOOL.inspect_transport}. The result's heardAudio is false.`,
  ].join("\n"),
});
