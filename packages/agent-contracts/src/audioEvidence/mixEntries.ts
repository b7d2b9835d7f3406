import { isFiniteOrNull, isNonEmptyText, isRecord } from "./records.ts";
import { isBandList, isLevelEvidence, type LevelEvidence } from "./signalEvidence.ts";

/** One of the mix's return buses. */
export interface NamedLevelEvidence {
  name: string;
  level: LevelEvidence;
}

export interface MixTrackEvidence extends NamedLevelEvidence {
  stereo: { balance: number | null; correlation: number | null; width: number | null };
  /** The energies in the order of the frequency bands; left out only where the mix is marked as truncated. */
  bands?: (number | null)[];
}

export function isNamedLevelEvidence(value: unknown): value is NamedLevelEvidence {
  return isRecord(value) && isNonEmptyText(value.name) && isLevelEvidence(value.level);
}

export function isMixTrackEvidence(value: unknown, truncated: boolean): value is MixTrackEvidence {
  if (!isRecord(value)) return false;
  const { stereo, bands } = value;
  return (
    isNamedLevelEvidence(value) &&
    isRecord(stereo) &&
    isFiniteOrNull(stereo.balance) &&
    isFiniteOrNull(stereo.correlation) &&
    isFiniteOrNull(stereo.width) &&
    (bands === undefined ? truncated : isBandList(bands, isFiniteOrNull))
  );
}
