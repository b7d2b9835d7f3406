import { type BasicZone, type GeneratorType, GeneratorTypes, type Modulator } from "spessasynth_core";

/** Where in a bank a sound is defined: the values of the preset are added to those of the instrument. */
export interface ZonePair {
  readonly preset: readonly BasicZone[];
  readonly instrument: readonly BasicZone[];
}

/** For which notes values are wanted, since many of them follow the key and the velocity. */
export interface PlayedNote {
  readonly key: number;
  readonly velocity: number;
}

const VELOCITY = 2;
const KEY = 3;

/** What a bank takes where nobody says anything. */
const DEFAULTS: Partial<Record<GeneratorType, number>> = {
  [GeneratorTypes.initialFilterFc]: 13500,
  [GeneratorTypes.overridingRootKey]: -1,
  [GeneratorTypes.scaleTuning]: 100,
};
for (const time of ["delay", "attack", "hold", "decay", "release"] as const) {
  DEFAULTS[GeneratorTypes[`${time}VolEnv`]] = -12000;
  DEFAULTS[GeneratorTypes[`${time}ModEnv`]] = -12000;
}
DEFAULTS[GeneratorTypes.delayModLFO] = -12000;
DEFAULTS[GeneratorTypes.delayVibLFO] = -12000;

/** The later zones of a list win over the earlier ones: these hold for the whole preset or instrument. */
export function generatorValue(zones: ZonePair, type: GeneratorType, note: PlayedNote): number {
  const modulators = [zones.preset, zones.instrument].flatMap((each) => modulatorsOf(each, type));
  return modulators.reduce((sum, each) => sum + amountOf(each, note), unplayedValue(zones, type));
}

/** The value before any note has moved it. */
export const unplayedValue = ({ preset, instrument }: ZonePair, type: GeneratorType): number =>
  (lastValue(instrument, type) ?? DEFAULTS[type] ?? 0) + (lastValue(preset, type) ?? 0);

/** By how much the value depends on how hard the note is played; nothing where nobody says so. */
export function velocityDepth({ preset, instrument }: ZonePair, type: GeneratorType): number | undefined {
  const depths = [preset, instrument]
    .flatMap((zones) => modulatorsOf(zones, type))
    .filter(({ primarySource }) => !primarySource.isCC && primarySource.index === VELOCITY)
    .map(({ transformAmount }) => Math.abs(transformAmount));
  return depths.length > 0 ? depths.reduce((sum, depth) => sum + depth) : undefined;
}

const lastValue = (zones: readonly BasicZone[], type: GeneratorType): number | undefined =>
  zones.flatMap(({ generators }) => generators).findLast((generator) => generator.type === type)?.value;

function modulatorsOf(zones: readonly BasicZone[], type: GeneratorType): Modulator[] {
  const bySource = new Map<string, Modulator>();
  for (const modulator of zones.flatMap(({ modulators }) => modulators)) {
    if (modulator.destination === type) bySource.set(sourcesOf(modulator), modulator);
  }
  return [...bySource.values()];
}

const sourcesOf = ({ primarySource, secondarySource }: Modulator): string =>
  `${primarySource.toSourceEnum()} ${secondarySource.toSourceEnum()}`;

type Source = Modulator["primarySource"];

function amountOf({ transformAmount, primarySource, secondarySource }: Modulator, note: PlayedNote): number {
  const isFree = !secondarySource.isCC && secondarySource.index === 0;
  return transformAmount * sourceValue(primarySource, note) * (isFree ? 1 : sourceValue(secondarySource, note));
}

/** Wheels and pedals are taken to be at rest. */
function sourceValue({ isCC, index, isNegative, isBipolar, curveType }: Source, { key, velocity }: PlayedNote): number {
  if (isCC || (index !== VELOCITY && index !== KEY)) return 0;
  const position = (index === VELOCITY ? velocity : key) / 127;
  const directed = isNegative ? 1 - position : position;
  const shaped = [directed, concave(directed), 1 - concave(1 - directed), directed >= 0.5 ? 1 : 0][curveType];
  return isBipolar ? 2 * shaped - 1 : shaped;
}

/** Rises by decibels: 96 dB from the least to the most. */
const concave = (position: number): number =>
  position >= 1 ? 1 : Math.min(1, (-20 / 96) * Math.log10((1 - position) ** 2));
