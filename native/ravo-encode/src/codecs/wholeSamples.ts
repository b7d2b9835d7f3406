/**
 * Turns samples into whole numbers of so many bits. What lies between two of them becomes the one or the other by
 * chance: always the nearest would turn the quiet end of a note into a buzz. A sample that fits stays as it is, and so
 * does silence.
 */
export function toWholeSamples(bits: 16 | 24): (samples: Float32Array) => Int32Array<ArrayBuffer> {
  const full = 2 ** (bits - 1);
  let state = 1;
  // The same every time, so that one project gives one file.
  function chance(): number {
    state = (Math.imul(state, 1664525) + 1013904223) | 0;
    return state / 2 ** 32;
  }

  return (samples) => {
    const whole = new Int32Array(samples.length);
    for (let index = 0; index < samples.length; index++) {
      const exact = samples[index] * full;
      const nearest = Math.round(exact);
      const chosen = nearest === exact ? nearest : Math.round(exact + chance() + chance());
      whole[index] = Math.min(Math.max(chosen, -full), full - 1);
    }
    return whole;
  };
}
