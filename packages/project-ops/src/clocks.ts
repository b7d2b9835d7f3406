// Four counters that must never be taken for one another: confusing two of them loses edits.

type ClockName = "ConfirmedRevision" | "WorkingGeneration" | "EntityVersion" | "AudioGeneration";

declare const clock: unique symbol;
type Clock<Name extends ClockName> = number & { readonly [clock]: Name };

/** The project revision that the hosted service confirmed last. */
export type ConfirmedRevision = Clock<"ConfirmedRevision">;
/** Local mutations of one project. */
export type WorkingGeneration = Clock<"WorkingGeneration">;
/** Changes of one track or clip. */
export type EntityVersion = Clock<"EntityVersion">;
/** Generations of the audio state that the studio page derives. */
export type AudioGeneration = Clock<"AudioGeneration">;

export class ClockError extends RangeError {
  override readonly name = "ClockError";
  readonly clock: ClockName;

  constructor(name: ClockName, value: unknown) {
    super(`${name} must be a non-negative safe integer, got ${String(value)}`);
    this.clock = name;
  }
}

export function isClockValue(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export const confirmedRevision = (value: unknown) => brand("ConfirmedRevision", value);
export const workingGeneration = (value: unknown) => brand("WorkingGeneration", value);
export const entityVersion = (value: unknown) => brand("EntityVersion", value);
export const audioGeneration = (value: unknown) => brand("AudioGeneration", value);

export const ZERO_CONFIRMED_REVISION = confirmedRevision(0);
export const ZERO_WORKING_GENERATION = workingGeneration(0);
export const INITIAL_WORKING_GENERATION = workingGeneration(1);
export const ZERO_AUDIO_GENERATION = audioGeneration(0);

export const nextWorkingGeneration = (value: WorkingGeneration) => workingGeneration(value + 1);
export const nextEntityVersion = (value: EntityVersion) => entityVersion(value + 1);
export const nextAudioGeneration = (value: AudioGeneration) => audioGeneration(value + 1);

/** Databases and the hosted service may hand over a clock as a number or as numeric text. */
export const decodeConfirmedRevision = (value: unknown) => decodeClockNumber<"ConfirmedRevision">(value);
export const decodeWorkingGeneration = (value: unknown) => decodeClockNumber<"WorkingGeneration">(value);
export const decodeEntityVersion = (value: unknown) => decodeClockNumber<"EntityVersion">(value);

export const requireConfirmedRevision = (value: unknown) => decoded("ConfirmedRevision", value);
export const requireWorkingGeneration = (value: unknown) => decoded("WorkingGeneration", value);
export const requireEntityVersion = (value: unknown) => decoded("EntityVersion", value);

function brand<Name extends ClockName>(name: Name, value: unknown): Clock<Name> {
  if (!isClockValue(value)) throw new ClockError(name, value);
  return value as Clock<Name>;
}

function decodeClockNumber<Name extends ClockName>(value: unknown): Clock<Name> | null {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return isClockValue(number) ? (number as Clock<Name>) : null;
}

function decoded<Name extends ClockName>(name: Name, value: unknown): Clock<Name> {
  const result = decodeClockNumber<Name>(value);
  if (result === null) throw new ClockError(name, value);
  return result;
}
