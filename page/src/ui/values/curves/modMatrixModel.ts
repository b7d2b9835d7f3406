import {
  DEFAULT_SYNTH_GENERIC_ENVELOPE,
  SYNTH_MOD_DESTINATIONS,
  type SynthGenericEnvelope,
  type SynthModDestinationId,
  type SynthModRoute,
  type SynthModSlot,
  type SynthModSourceId,
  type SynthPatch,
  type SynthPatchUpdate,
} from "@corvane/sound-catalog";

/** The columns of the modulation matrix, in order. */
export const MOD_MATRIX_SOURCES: readonly { id: SynthModSourceId; label: string; title: string }[] = [
  { id: "lfo1", label: "LFO1", title: "LFO 1" },
  { id: "lfo2", label: "LFO2", title: "LFO 2" },
  { id: "env2", label: "Env2", title: "Envelope 2" },
  { id: "env3", label: "Env3", title: "Envelope 3" },
  { id: "ampEnv", label: "EnvA", title: "Amp Envelope" },
  { id: "velocity", label: "Vel", title: "Velocity" },
  { id: "keytrack", label: "Key", title: "Keytrack" },
  { id: "modWheel", label: "MW", title: "Mod Wheel" },
  { id: "pitchBend", label: "PB", title: "Pitch Bend" },
];

type Routes = readonly SynthModRoute[];
type Target = SynthModDestinationId | null | undefined;

/** A depth this small can't be heard and counts as no route. */
export const isNegligibleModDepth = (depth: number): boolean => Math.abs(depth) < 0.001;

const isBetween = (source: SynthModSourceId, target: Target) => (route: SynthModRoute) =>
  route.source === source && route.target === target;

export function modRouteDepth(routes: Routes, source: SynthModSourceId, target: Target): number | null {
  return routes.find(isBetween(source, target))?.depth ?? null;
}

/** A route that is there stays, even at 0, until it is removed. */
export function setModRouteDepth(
  routes: Routes,
  source: SynthModSourceId,
  target: SynthModDestinationId,
  depth: number,
): Routes {
  const route = { source, target, depth: clampModDepth(depth) };
  const index = routes.findIndex(isBetween(source, target));
  if (index >= 0) return routes.with(index, route);
  return isNegligibleModDepth(route.depth) ? routes : [...routes, route];
}

export function removeModRoute(routes: Routes, source: SynthModSourceId, target: SynthModDestinationId): Routes {
  const isRemoved = isBetween(source, target);
  return routes.filter((route) => !isRemoved(route));
}

export interface ModMatrixRow {
  readonly target: SynthModDestinationId | null;
  readonly label: string;
  readonly title: string;
}

const PLACEHOLDER_ROW: ModMatrixRow = {
  target: null,
  label: "Touched",
  title: "Move a synth control to modulate it here",
};

/** What is always there, then what has a route, and last what was touched. */
export function modMatrixRows(routes: Routes, touched: Target): ModMatrixRow[] {
  const row = ({ id, label, title }: (typeof SYNTH_MOD_DESTINATIONS)[number]) => ({ target: id, label, title });
  const fixed = SYNTH_MOD_DESTINATIONS.filter(({ fixedRow }) => fixedRow);
  const routed = SYNTH_MOD_DESTINATIONS.filter(
    ({ id, fixedRow }) => !fixedRow && id !== touched && routes.some(({ target }) => target === id),
  );
  const last = SYNTH_MOD_DESTINATIONS.find(({ id }) => id === touched);
  return [...fixed.map(row), ...routed.map(row), last ? row(last) : PLACEHOLDER_ROW];
}

/** What the user moved from one patch to the next, unless it has a row anyway. The later patch may hold only changes. */
export function touchedModTarget(
  before: SynthPatch,
  after: SynthPatch | SynthPatchUpdate,
): SynthModDestinationId | null {
  // Another kind of source brings other numbers with it, which nobody moved.
  const hasNewSource = (path: string) => {
    const [oscillator, source] = path.split(".");
    if (source !== "source") return false;
    const mode = valueAt(after, `${oscillator}.source.mode`);
    return mode !== undefined && mode !== valueAt(before, `${oscillator}.source.mode`);
  };
  const isMoved = (path: string) => {
    const value = valueAt(after, path);
    return typeof value === "number" && value !== valueAt(before, path) && !hasNewSource(path);
  };
  return SYNTH_MOD_DESTINATIONS.find(({ fixedRow, touch }) => !fixedRow && touch.some(isMoved))?.id ?? null;
}

function valueAt(record: unknown, path: string): unknown {
  return path.split(".").reduce((value, key) => (value as Record<string, unknown> | undefined)?.[key], record);
}

/** How high the header row is that covers the first rows of the list. */
const HEADER_PX = 21;

/** How far the list has to scroll to show a row whole. */
export function revealRowOffset(
  list: { readonly top: number; readonly bottom: number },
  row: { readonly top: number; readonly bottom: number },
): number {
  const above = row.top - (list.top + HEADER_PX);
  return above < 0 ? above : Math.max(0, row.bottom - list.bottom);
}

export function formatModDepth(depth: number): string {
  const percent = Math.round(Math.abs(depth) * 100);
  if (percent === 0) return "0%";
  return `${depth > 0 ? "+" : "-"}${percent}%`;
}

export const clampModDepth = (depth: number): number => Math.min(1, Math.max(-1, depth));

export const dragModDepth = (anchorDepth: number, pixelsUp: number, isFine: boolean): number =>
  clampModDepth(anchorDepth + pixelsUp * (isFine ? 0.0025 : 0.01));

export const hasActiveModRoutes = (routes: readonly (SynthModRoute | SynthModSlot)[]): boolean =>
  routes.some(({ source, target, depth }) => source !== "off" && target !== "off" && depth !== 0);

/** Whether there is anything that could modulate: an LFO that runs, or an envelope that isn't as it came. */
export function isModulationActive(
  isLfo1On: boolean,
  isLfo2On: boolean,
  envelope2: SynthGenericEnvelope,
  envelope3: SynthGenericEnvelope,
): boolean {
  return isLfo1On || isLfo2On || isShaped(envelope2) || isShaped(envelope3);
}

const ENVELOPE_FIELDS = ["attackMs", "decayMs", "sustain", "releaseMs"] as const;
const isShaped = (envelope: SynthGenericEnvelope) =>
  ENVELOPE_FIELDS.some((field) => envelope[field] !== DEFAULT_SYNTH_GENERIC_ENVELOPE[field]);
