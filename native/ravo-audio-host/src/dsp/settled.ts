/** Sets a decaying value to 0 long before it gets so small that processors are slow with it. */
export function settled(state: number): number {
  return state < 1e-25 && state > -1e-25 ? 0 : state;
}

/** Added to what goes round in a delay line and taken off again, this leaves nothing smaller behind. */
export const SETTLING = 1e-20;
