import { core, isInCore, newCoreDoubles } from "../../dsp/core.ts";

/** One stage of the filter: `a` are the coefficients of its earlier outputs, `b` those of its inputs. */
interface Stage {
  b0: number;
  b1: number;
  b2: number;
  a1: number;
  a2: number;
}

/** A filter whose state is below this is reset: processors are slow with numbers that are all but zero. */
const SILENCE = 1e-20;

/** Where the numbers of the filters begin that change: what they remember of the left and the right channel. */
const STATE = 7;
/** As the core's loop takes them. */
const coreNumbers = newCoreDoubles(STATE + 8);

/** Weighs a sound as the ear does, after ITU-R BS.1770, for any sample rate. */
export class KWeighting {
  readonly #numbers = new Float64Array(STATE + 8);

  constructor(sampleRate: number) {
    const shelf = headShelf(sampleRate);
    const cut = lowCut(sampleRate);
    this.#numbers.set([shelf.b0, shelf.b1, shelf.b2, shelf.a1, shelf.a2, cut.a1, cut.a2]);
  }

  /** The energy of the weighted sound, of both channels together. */
  energy(left: Float32Array, right: Float32Array, from: number, to: number): number {
    const numbers = this.#numbers;
    let energy: number;
    if (core && isInCore(left, right)) {
      coreNumbers.set(numbers);
      energy = core.weigh(left.byteOffset + 4 * from, right.byteOffset + 4 * from, to - from, coreNumbers.byteOffset);
      numbers.set(coreNumbers);
    } else {
      energy = weigh(left, from, to, numbers, STATE) + weigh(right, from, to, numbers, STATE + 1);
    }
    for (let channel = STATE; channel < STATE + 2; channel++) {
      if (Math.abs(numbers[channel + 4]) + Math.abs(numbers[channel + 6]) >= SILENCE) continue;
      for (let number = channel; number < numbers.length; number += 2) numbers[number] = 0;
    }
    return energy;
  }
}

/** One channel, whose numbers begin at `state`. */
function weigh(sound: Float32Array, from: number, to: number, numbers: Float64Array, state: number): number {
  const [b0, b1, b2, a1, a2, c1, c2] = numbers;
  let s1 = numbers[state];
  let s2 = numbers[state + 2];
  let h1 = numbers[state + 4];
  let h2 = numbers[state + 6];
  let energy = 0;
  for (let frame = from; frame < to; frame++) {
    const input = sound[frame];
    const raised = b0 * input + s1;
    s1 = b1 * input - a1 * raised + s2;
    s2 = b2 * input - a2 * raised;
    const output = raised + h1;
    h1 = -2 * raised - c1 * output + h2;
    h2 = raised - c2 * output;
    energy += output * output;
  }
  numbers[state] = s1;
  numbers[state + 2] = s2;
  numbers[state + 4] = h1;
  numbers[state + 6] = h2;
  return energy;
}

// The recommendation gives both stages as numbers for 48 kHz; these are the analogue filters that they were made from.

/** The high shelf that stands for the acoustic effect of the head. */
function headShelf(sampleRate: number): Stage {
  const k = Math.tan((Math.PI * 1681.974450955533) / sampleRate);
  const q = 0.7071752369554196;
  const high = 10 ** (3.999843853973347 / 20);
  const middle = high ** 0.4996667741545416;
  const scale = 1 + k / q + k * k;
  return {
    b0: (high + (middle * k) / q + k * k) / scale,
    b1: (2 * (k * k - high)) / scale,
    b2: (high - (middle * k) / q + k * k) / scale,
    a1: (2 * (k * k - 1)) / scale,
    a2: (1 - k / q + k * k) / scale,
  };
}

/** Its inputs count 1, -2 and 1. */
function lowCut(sampleRate: number): Pick<Stage, "a1" | "a2"> {
  const k = Math.tan((Math.PI * 38.13547087602444) / sampleRate);
  const q = 0.5003270373238773;
  const scale = 1 + k / q + k * k;
  return { a1: (2 * (k * k - 1)) / scale, a2: (1 - k / q + k * k) / scale };
}
