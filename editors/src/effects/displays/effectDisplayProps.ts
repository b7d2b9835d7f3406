/** What the picture of every effect is told. */
export interface EffectDisplayProps {
  readonly trackId: string | null | undefined;
  /** The card's. */
  readonly accentColor: string;
  /** False while the effect is bypassed. */
  readonly enabled: boolean;
}
