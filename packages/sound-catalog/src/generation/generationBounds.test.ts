/*
 * Pins the limits as literal numbers instead of recomputing them, so a change to a constant or a
 * formula shows up here. Samples and loops share one set of figures.
 */
import { expect, test } from "vitest";
import { SOUND_GENERATION_BOUNDS } from "./generationBounds.ts";

// The service is built to the same figures.
test("the bounds of each kind", () => {
  const audioTrack = {
    maxOutputBytes: 8388608,
    maxDurationSeconds: 30,
    maxWireBytes: 11250347,
    maxEncodedAudioBase64Chars: 11184812,
  };
  expect(SOUND_GENERATION_BOUNDS).toEqual({
    one_shot: {
      maxOutputBytes: 2097152,
      maxDurationSeconds: 10,
      maxWireBytes: 2861739,
      maxEncodedAudioBase64Chars: 2796204,
    },
    sample: audioTrack,
    loop: audioTrack,
  });
});
