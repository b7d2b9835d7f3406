/*
 * Reads the macro values a sound plays with, defaults filled in, and lays such values over another
 * sound.
 */
import { DEFAULT_TRACK_INSTRUMENT_SOURCE, INSTRUMENT_MACRO_KEYS } from "@corvane/sound-catalog";
import type { DeviceState } from "./deviceIdentity.ts";
import { valuesEqual } from "./valueEqual.ts";

type Sound = DeviceState["instrumentSource"];

/** What is the track's, whatever it plays. */
export function macrosOf({ instrumentSource }: DeviceState) {
  const complete = { ...DEFAULT_TRACK_INSTRUMENT_SOURCE, ...instrumentSource };
  return Object.fromEntries(INSTRUMENT_MACRO_KEYS.map((key) => [key, complete[key]]));
}

export function withMacros(sound: Sound, macros: ReturnType<typeof macrosOf>): Sound {
  // A sound that already has these macros, if only by default, comes back as the same object,
  // without the defaults written into it.
  return valuesEqual(macrosOf({ instrumentSource: sound }), macros) ? sound : { ...sound, ...macros };
}
