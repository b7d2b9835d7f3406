/*
 * Declares the tool that creates, deletes and enables automation lanes and edits their points. Its
 * input schema comes from the automation folder; the prompt text adds what a schema can't tell,
 * such as how values move between points, what is heard before the first one and which units a
 * target takes. A model is expected to read lanes with the inspect tool first, because existing
 * lanes are addressed by the laneId found there.
 */
import { editAutomationInputSchema } from "../automation/automationEdits.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * Both examples in the text count quarter-note beats from 0, so they hold for 4/4 alone: 8 bars
 * are 32 beats, and bar 3 runs from beat 8 to beat 12. In the second, "step" keeps 0 dB up to beat
 * 8, -5 dB up to beat 12 and 0 dB after that; without it the level would slide down from the start
 * of the song. The point at beat 0 matters too, as the first value also applies to everything
 * before it.
 */
export const editAutomationTool = defineTool({
  name: "edit_automation",
  order: 210,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit automation", progress: "Editing automation", summary: "lanes" },
  provider: { flattenOperationsItems: true },
  inputSchema: editAutomationInputSchema,
  description: `Create, delete and enable automation lanes and edit their points. Lanes that exist are edited by the laneId that ${TOOL.inspect_automation} returns. The person can draw and drag points, but not delete one: do that for them.
A lane gets its target in create_lane and keeps it. There is one lane per target per track. timeBeats counts from the start of the song, at beat 0.
Example, a synth's filter that opens over the first 8 bars of 4/4, with an id of your choice (letters, digits and hyphens): {op: "create_lane", lane: {id: "bass-cutoff", trackId, target: {kind: "instrument", trackId, param: "filter.cutoffHz"}, points: [{timeBeats: 0, value: 200}, {timeBeats: 32, value: 8000}]}}
The value moves evenly from each point to the next, however far that is, unless the point has curveToNext: "step", which holds it. All that comes before the first point gets its value, too: where a change begins later in the song, let the lane begin at beat 0 with the value that is set, and hold it. For an effect that was added for that part alone, begin with one at which it isn't heard. Some bars only, here bar 3 of 4/4 by 5 dB on a track whose volumeDb is 0: [{timeBeats: 0, value: 0, curveToNext: "step"}, {timeBeats: 8, value: -5, curveToNext: "step"}, {timeBeats: 12, value: 0, curveToNext: "step"}]. In a lane that has points, add them: replace_points removes all others, and needs them read first (includePoints).
Other targets: {kind: "effectInstance", trackId, effectInstanceId: "filter", param: "cutoffHz"} for an effect that the track has, which is also the way to sweep a sampler, drums or a recording; {kind: "track", trackId, param: "volume"}, or "pan" from -1 to 1; {kind: "master", param: "gain"} with trackId null. volume and gain are in dB, from -70, which is silence, to 6, with 0 as unity, and take the place of the volumeDb that is set: begin with that where it is to stay. To the ear, a fade-out is over near -30: go there evenly, and on to -70 only in the last beat. param is the name that ${TOOL.inspect_automation} gives with includeTargets, with or without what stands before it.
A static mix level is no lane: set volumeDb with ${TOOL.edit_tracks}.`,
});
