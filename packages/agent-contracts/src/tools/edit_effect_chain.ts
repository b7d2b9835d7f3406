/*
 * Declares the tool that edits a track's effect chain, with a prompt that lists the effects, their
 * parameters and their presets from the sound catalog. That list is computed when the module loads
 * and has to exist before the tool is defined, because the description is a finished string and
 * not a function. An effect that gets enabled in the catalog thus appears in the prompt by itself,
 * while remarks on single effects, such as the delay's syncDivision, are written by hand.
 */
import {
  EFFECT_PRESET_IDS_BY_KIND,
  isTrackEffectKindEnabled,
  TRACK_EFFECT_FIELDS,
  TRACK_EFFECT_KINDS,
} from "@corvane/sound-catalog";
import { editEffectChainInputSchema } from "../effectChain/effectChainEdits.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/** `reverb: decaySeconds, wet, …; presets Plate, Hall`: a line for each effect. */
const EFFECTS = TRACK_EFFECT_KINDS.filter(isTrackEffectKindEnabled)
  .map((kind) => {
    // Those two have operations of their own.
    const params = Object.keys(TRACK_EFFECT_FIELDS[kind]).filter((name) => name !== "enabled" && name !== "route");
    // The parameter names are the keys of the field table in their own order, so renaming a field
    // there also changes what the model is told to send.
    return `- ${kind}: ${params.join(", ")}; presets ${EFFECT_PRESET_IDS_BY_KIND[kind].join(", ")}`;
  })
  .join("\n");

/**
 * Since a track holds at most one effect of each kind, the kind doubles as the effectInstanceId.
 * reorder wants the whole chain: to put the reverb first in filter, delay, reverb, send reverb,
 * filter, delay.
 */
export const editEffectChainTool = defineTool({
  name: "edit_effect_chain",
  order: 200,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit effect chain", progress: "Editing effect chain" },
  provider: { flattenOperationsItems: true },
  inputSchema: editEffectChainInputSchema,
  description: `Add, remove, reorder, bypass and route the effects of a track, apply effect presets and set effect parameters. trackId is the track's id in the studio's state, or its name. ${TOOL.inspect_effect_chain} shows which effects a track has, and their values.
A track has at most one effect of each kind, so the effectInstanceId is the effect's kind, for example "filter".
add begins with a sound that can be heard; a presetId or params change it. The effects, with the names of their params and presets:
${EFFECTS}
reorder takes the complete order of the chain after the change, each instance once, and not a single index.
wet runs from 0 (nothing of the effect is heard) to 1.
A delay also has syncDivision, such as "1/4", "1/8." (dotted) or "1/8T" (a triplet): an echo that stays in time at each tempo. It takes the place of timeSeconds.
Chorus, delay and reverb have a route: "insert", or "send", which leaves the sound dry and adds the effect beside it. Each track keeps settings of its own there: one room for several tracks takes the same params on each.
Sweeps over time belong to ${TOOL.edit_automation}. So does a track that is to duck under another: the compressor hears its own track alone, also with sidechainHpfHz.`,
});
