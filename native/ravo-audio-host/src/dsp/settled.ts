/** Ends a decay long before its numbers get so small that processors calculate slowly with them. */
export function settled(state: number): number {
  return state < 1e-25 && state > -1e-25 ? 0 : state;
}

/** Added to what goes round in a delay line and taken off again, this leaves nothing smaller behind. */
export const SETTLING = 1e-20;
