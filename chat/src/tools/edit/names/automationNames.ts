import { isRecord, PARAM_SPEC_ALLOWLIST, type ParamSpecContext } from "@corvane/sound-catalog";

/**
 * The input of edit_automation with each parameter named from its device on. inspect_automation lists them with what
 * they belong to in front: "instrument.synth.filter.cutoffHz", "effect.reverb.wet", "track.volume".
 */
export function withPlainParams(input: unknown): unknown {
  if (!isRecord(input) || !Array.isArray(input.operations)) return input;
  return { ...input, operations: input.operations.map(withPlainParam) };
}

function withPlainParam(edit: unknown): unknown {
  const lane = isRecord(edit) && edit.lane;
  const target = isRecord(lane) && lane.target;
  if (!isRecord(target) || typeof target.param !== "string") return edit;
  const param = target.param.trim().replace(/^(?:master|track|(?:instrument|effect)\.\w+)\./, "");
  return { ...(edit as object), lane: { ...(lane as object), target: { ...target, param } } };
}

/** The parameters of a device that "cutoffHz" or "Filter.cutoffHz" may mean: one, if it is clear. */
export function paramsNamed(param: string, { deviceKind, effectKind }: ParamSpecContext): readonly string[] {
  const all = automatableParams({ deviceKind, effectKind });
  if (all.includes(param)) return [param];
  const wanted = param.toLowerCase();
  return all.filter((name) => `.${name}`.toLowerCase().endsWith(`.${wanted}`));
}

/** An effect's, if there is one, or else an instrument's. A drum kit and a send level have nothing that a lane could move. */
export function automatableParams({ deviceKind, effectKind }: ParamSpecContext): readonly string[] {
  const owner = effectKind ? `effect.${effectKind}.` : `instrument.${deviceKind}.`;
  return PARAM_SPEC_ALLOWLIST.map(({ targetId }) => targetId)
    .filter((id) => id.startsWith(owner) && !id.startsWith("instrument.drums.") && !id.endsWith(".sendLevel"))
    .map((id) => id.slice(owner.length));
}
