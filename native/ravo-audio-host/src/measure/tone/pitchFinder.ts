import { AUDIO_EVIDENCE_THRESHOLDS, type SignalEvidence } from "@corvane/agent-contracts";
import { rounded } from "../rounded.ts";
import type { SpectralPeak } from "./spectralPeaks.ts";

/** How far an overtone may be off the exact multiple: those of real instruments are a little off. */
const MAX_DETUNING = 0.015;
/** A note's strongest overtone has at most this many times the energy of its fundamental. */
const MAX_OVERTONE_GAIN = 100;

/** Finds the pitch of a sound that has only one, such as a bass note or a tuned drum. */
export class PitchFinder {
  /** The strongest note of each spectrum, added up for each semitone. */
  readonly #notes = new Map<number, SpectralPeak>();
  #energy = 0;

  add(peaks: readonly SpectralPeak[], energy: number): void {
    this.#energy += energy;
    const note = strongestNote(peaks);
    if (!note) return;
    const semitone = Math.round(12 * Math.log2(note.hz));
    this.#notes.set(semitone, together([note, this.#notes.get(semitone)]));
  }

  read(): SignalEvidence["dominantPitch"] {
    // The pitch of a note with vibrato falls on neighbouring semitones too.
    const pitches = Array.from(this.#notes.keys(), (semitone) =>
      together([semitone - 1, semitone, semitone + 1].map((near) => this.#notes.get(near))),
    );
    const { energy, hz } = strongest(pitches) ?? { energy: 0, hz: 0 };
    const salience = rounded(Math.min(1, energy / this.#energy), 2);
    if (!(salience >= AUDIO_EVIDENCE_THRESHOLDS.monophonicSalience)) return undefined;
    const estimate = { applicability: "monophonic", confidence: salience } as const;
    return {
      frequency: { value: rounded(hz, 2), unit: "Hz", ...estimate },
      salience: { value: salience, unit: "ratio", ...estimate },
    };
  }
}

/** The note that, together with its overtones, has the most energy. */
function strongestNote(peaks: readonly SpectralPeak[]): SpectralPeak | undefined {
  const limit = (strongest(peaks)?.energy ?? 0) / MAX_OVERTONE_GAIN;
  return strongest(peaks.filter(({ energy }) => energy >= limit).map((lowest) => withOvertones(lowest, peaks)));
}

function withOvertones(lowest: SpectralPeak, peaks: readonly SpectralPeak[]): SpectralPeak {
  return together(
    peaks.map(({ hz, energy }) => {
      const multiple = Math.round(hz / lowest.hz);
      const isOvertone = multiple >= 1 && Math.abs(hz / lowest.hz / multiple - 1) < MAX_DETUNING;
      return isOvertone ? { hz: hz / multiple, energy } : undefined;
    }),
  );
}

function together(peaks: readonly (SpectralPeak | undefined)[]): SpectralPeak {
  const present = peaks.filter((peak) => peak !== undefined);
  const energy = present.reduce((sum, peak) => sum + peak.energy, 0);
  return { energy, hz: present.reduce((sum, peak) => sum + peak.energy * peak.hz, 0) / energy };
}

function strongest(peaks: readonly SpectralPeak[]): SpectralPeak | undefined {
  return peaks.reduce<SpectralPeak | undefined>(
    (best, peak) => (best && best.energy >= peak.energy ? best : peak),
    undefined,
  );
}
