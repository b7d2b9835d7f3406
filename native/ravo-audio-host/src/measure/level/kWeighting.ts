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

/** Weighs one channel as the ear does, after ITU-R BS.1770, for any sample rate. */
export class KWeighting {
  readonly #shelf: Stage;
  readonly #highPass: Stage;
  #s1 = 0;
  #s2 = 0;
  #h1 = 0;
  #h2 = 0;

  constructor(sampleRate: number) {
    this.#shelf = headShelf(sampleRate);
    this.#highPass = lowCut(sampleRate);
  }

  /** The energy of the weighted sound. */
  energy(sound: Float32Array, from: number, to: number): number {
    const shelf = this.#shelf;
    const cut = this.#highPass;
    let s1 = this.#s1;
    let s2 = this.#s2;
    let h1 = this.#h1;
    let h2 = this.#h2;
    let energy = 0;
    for (let frame = from; frame < to; frame++) {
      const input = sound[frame];
      const raised = shelf.b0 * input + s1;
      s1 = shelf.b1 * input - shelf.a1 * raised + s2;
      s2 = shelf.b2 * input - shelf.a2 * raised;
      const output = cut.b0 * raised + h1;
      h1 = cut.b1 * raised - cut.a1 * output + h2;
      h2 = cut.b2 * raised - cut.a2 * output;
      energy += output * output;
    }
    const isSilent = Math.abs(h1) + Math.abs(h2) < SILENCE;
    this.#s1 = isSilent ? 0 : s1;
    this.#s2 = isSilent ? 0 : s2;
    this.#h1 = isSilent ? 0 : h1;
    this.#h2 = isSilent ? 0 : h2;
    return energy;
  }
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

function lowCut(sampleRate: number): Stage {
  const k = Math.tan((Math.PI * 38.13547087602444) / sampleRate);
  const q = 0.5003270373238773;
  const scale = 1 + k / q + k * k;
  return { b0: 1, b1: -2, b2: 1, a1: (2 * (k * k - 1)) / scale, a2: (1 - k / q + k * k) / scale };
}
