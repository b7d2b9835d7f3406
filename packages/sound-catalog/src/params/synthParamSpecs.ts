import { SYNTH_FIELD_BY_PATH, type SynthParamPath } from "../synth/model/synthFields.ts";
import { DEFAULT_SYNTH_PATCH, type SynthPatch } from "../synth/model/synthPatch.ts";
import { instrumentParamSpec } from "./paramRule.ts";
import type { ParamSpec } from "./paramSpec.ts";

const SECTION_NAMES: Readonly<Record<Exclude<keyof SynthPatch, "version" | "modMatrix">, string>> = {
  oscA: "Osc A",
  oscB: "Osc B",
  sub: "Sub",
  noise: "Noise",
  filter: "Filter",
  amp: "Amp",
  env2: "Env2",
  env3: "Env3",
  lfo1: "LFO1",
  lfo2: "LFO2",
  masterLevel: "Master",
};

/** An empty lane leaves these fully open, whatever the default patch says. */
const OPEN_LANES: readonly SynthParamPath[] = ["oscA.level", "filter.cutoffHz"];

/** The synthesizer's parameters; what follows "instrument.synth." is the parameter's path in the patch. */
export const SYNTH_INSTRUMENT_PARAM_SPECS: readonly ParamSpec[] = paramPaths().map((path) => {
  const section = SECTION_NAMES[path.split(".")[0] as keyof typeof SECTION_NAMES];
  const rule = SYNTH_FIELD_BY_PATH[path];
  const defaultValue = OPEN_LANES.includes(path) ? rule.max : defaultAt(path);
  return instrumentParamSpec("synth", path, section, { ...rule, default: defaultValue });
});

/** In the patch's order, but each parameter of oscillator A followed by the same one of B. */
function paramPaths(): SynthParamPath[] {
  const paths = Object.entries(SYNTH_FIELD_BY_PATH).flatMap(([path, rule]) => ("name" in rule ? [path] : []));
  return paths
    .filter((path) => !path.startsWith("oscB."))
    .flatMap((path) => (path.startsWith("oscA.") ? [path, path.replace("oscA", "oscB")] : [path])) as SynthParamPath[];
}

function defaultAt(path: string): number {
  let value: unknown = DEFAULT_SYNTH_PATCH;
  for (const key of path.split(".")) value = (value as Record<string, unknown>)[key];
  return value as number;
}
