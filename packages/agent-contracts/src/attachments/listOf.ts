import { z } from "zod";

/** A list whose wrong length is reported beside the faults of its items and of the record around it. */
export function listOf<Item extends z.ZodType>(item: Item, minimum: number, maximum: number): z.ZodArray<Item> {
  // zod gives up on an overlong list only when the length is its first check.
  const anyList = z.array(item).refine(() => true);
  return (minimum > 0 ? anyList.min(minimum) : anyList).max(maximum);
}
