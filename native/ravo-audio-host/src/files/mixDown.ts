/** The gain of a channel in the middle or behind, which keeps its power when both sides play it. */
const SHARE = Math.SQRT1_2;

/**
 * Mixes sound for any number of speakers down to two. Files order the channels like this: left, right, centre, low
 * effects, then pairs. Four channels are two pairs. No channel is left out: most files with many hold a recording of as
 * many microphones.
 */
export function toStereo(channels: Float32Array[]): Float32Array[] {
  if (channels.length <= 2) return channels;
  const [left, right, ...others] = channels;
  const middleCount = channels.length === 4 ? 0 : channels.length < 6 ? 1 : 2;
  for (const [index, channel] of others.entries()) {
    const isMiddle = index < middleCount;
    const isLeft = (index - middleCount) % 2 === 0;
    if (isMiddle || isLeft) add(left, channel);
    if (isMiddle || !isLeft) add(right, channel);
  }
  return [left, right];
}

export function toMono(channels: Float32Array[]): Float32Array {
  const [left, right = left] = toStereo(channels);
  return left.map((sample, frame) => (sample + right[frame]) / 2);
}

function add(side: Float32Array, channel: Float32Array) {
  for (let frame = 0; frame < side.length; frame++) side[frame] += SHARE * channel[frame];
}
