/*
 * Declares the tool that assigns instruments and edits sampler, drum and synth parameters, and
 * that can also generate a one-shot for a synth oscillator where sound generation is enabled. One
 * feature flag, soundGenerationEnabled, picks both the schema meant for the model and the
 * description, so the two have to change together. The prompt text is put together from constants
 * at the bottom, one of which takes its sound names from the preset catalog.
 */
import { SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";
import { editDeviceMutationInputSchema } from "../device/deviceEdits.ts";
import { editDeviceInputSchema, parseAndClassifyEditDeviceInput } from "../device/deviceInput.ts";
import { type AgentToolFeatures, defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * The strategy has one entry for plain edits, which are queued, and one for the generating
 * workflow, which is prepared first. The function under variant tells the two kinds of call apart,
 * so the kinds it returns have to match these keys.
 */
export const editDeviceTool = defineTool({
  name: "edit_device",
  order: 180,
  strategy: { mutation: "queued", "mutation-workflow": "prepare-then-queue" },
  variant: parseAndClassifyEditDeviceInput,
  writes: "project",
  card: { kind: "mutation", label: "Edit device", progress: "Editing device" },
  inputSchema: editDeviceInputSchema,
  // With the flag off, the model gets the schema for operations alone, in step with a description
  // that doesn't mention workflow. inputSchema above stays the full one in both cases.
  modelInputSchema: ({ soundGenerationEnabled }) =>
    soundGenerationEnabled ? editDeviceInputSchema : editDeviceMutationInputSchema,
  description: editDeviceDescription,
});

/**
 * Handed to defineTool as a function and not as a finished string, since the text depends on a
 * flag. It is a function declaration, so it can be used above its own place, but MUTATION and
 * WORKFLOW are constants set further down: calling it before the module has finished loading would
 * throw a ReferenceError.
 */
export function editDeviceDescription({
  soundGenerationEnabled,
}: Pick<AgentToolFeatures, "soundGenerationEnabled">): string {
  // WORKFLOW opens with "Instead of editing", so it makes sense only after MUTATION.
  return soundGenerationEnabled ? `${MUTATION}\n${WORKFLOW}` : MUTATION;
}

/**
 * A preset added to the catalog shows up in the prompt without an edit here. This has to stand
 * above MUTATION, which reads it as soon as it is set.
 */
const SYNTH_SOUNDS = SYNTH_FACTORY_PRESET_CATALOG.map(({ name }) => name).join(", ");

/**
 * Covers the operations form of the call. Numbers go through set_param or set_params, while
 * booleans, enumerated fields and the modulation matrix need apply_patch. On a pitch target, depth
 * 1 is two octaves, or 24 semitones, so the suggested 0.01 for a vibrato is about a quarter of a
 * semitone.
 */
const MUTATION = `Assign an instrument to a track, or edit its sampler, drum or synth parameters. Call ${TOOL.inspect_device} before you change parameters.
Send { trackId, operations }. trackId is the track's id in the studio's state, or its name.
- assign { op, instrumentId, deviceKind? }: instrumentId is one of installedPresetIds in the studio's state, or a sound of the synth: ${SYNTH_SOUNDS}. The instrument catalogue of ${TOOL.inspect_device} (includeInstrumentCatalog) lists all that you can assign. The library may have more, such as organs, strings, winds and brass: the user downloads them under "Manage instruments", or lets you do it with "Let agent download instruments" in the settings.
- set_param { op, path, value }: path has the form "instrument.<device>.<path>".
- set_params { op, params }: params maps such paths to values.
- apply_patch { op, patch }
- clear_patch { op }: takes back what was changed in a synth's preset, and nothing else.
Set numeric controls with set_param or set_params. Booleans, enumerated fields, oscillator sources, filter and LFO modes and the modulation matrix need an explicit partial apply_patch.
In modMatrix, an entry with source, target and depth sets that route, and remove: true deletes the pair. Depth 0 leaves the route in place at zero. Pairs that you don't name stay as they are. Targets have names of their own, such as filterCutoff, oscAPitch, ampLevel and pan; a refusal lists them all.
Example, a filter that wobbles with every beat: {op: "apply_patch", patch: {lfo1: {enabled: true, rateMode: "sync", syncDivision: "1/4"}, modMatrix: [{source: "lfo1", target: "filterCutoff", depth: 0.2}]}}
For a pitch, depth 1 is two octaves: a vibrato takes about 0.01.
Sampler and drum macros use the "instrument.sampler." and "instrument.drums." paths. Their attack is the time in which a note fades in, shown as 20 ms at 0.5 and 5 s at 1: a higher one takes the bite from a drum, and soon all of its sound, and a lower one gives it no more than it has. Their dynamics makes soft notes louder, and the playing more even, the higher it is. The synth's filter cutoff is in Hz, and oscillator levels run from 0 to 1. Drum pad maps are derived: write drum notes as MIDI pitches, and never invent paths that write pads. The user's own samples on the pads stay when the same kit is assigned again: for the kit's own sounds, assign another instrument and then the kit, in one call.
Files, imported sounds and recordings can't be loaded into an instrument here, and a sampler's userSample can't get another root note. The user does both under Device, where "Choose file…" loads a file onto a sampler, a drum pad or the sample of a synth's oscillator.
assign copies a library patch onto the track; the project's undo takes it back. To save a preset, use ${TOOL.edit_user_preset}.`;

/**
 * Covers the workflow form, which excludes operations in the same call. One call fills one
 * oscillator, so a sound on both oscA and oscB takes two.
 */
const WORKFLOW = `Instead of editing, a call can generate one synth one-shot and apply it. Never combine workflow and operations in one call.
Send { workflow: { action: "generate_one_shot", trackId, oscillator, request: { prompt, category, durationMs, rootMidiNote? } } }. Choose the oscillator, "oscA" or "oscB", before you generate. durationMs runs from 1000 to 10000. Send neither a protocol version nor a project revision: the runtime supplies them. Availability, limits and the choice of provider are the server's.
Each call generates one normalized output and applies it to the chosen oscillator. The user hears it through ordinary playback, and can undo it or ask for another. Both oscillators take two separate calls. Never ask for candidate counts, acceptance modes, candidate handles, retry or discard actions, or a detached audition.`;
