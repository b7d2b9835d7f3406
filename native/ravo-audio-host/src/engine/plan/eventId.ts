/**
 * A number for a note or a sample of one, the same in every plan that has it. It is less than 0, out of the way of the
 * voices that are played live, and has few enough digits to be multiplied without losing any.
 */
export function eventId(key: string, ordinal: number): number {
  let low = 0xdeadbeef ^ ordinal;
  let high = 0x41c6ce57 ^ ordinal;
  for (let index = 0; index < key.length; index++) {
    const code = key.charCodeAt(index);
    low = Math.imul(low ^ code, 2654435761);
    high = Math.imul(high ^ code, 1597334677);
  }
  low = Math.imul(low ^ (low >>> 16), 2246822507) ^ Math.imul(high ^ (high >>> 13), 3266489909);
  high = Math.imul(high ^ (high >>> 16), 2246822507) ^ Math.imul(low ^ (low >>> 13), 3266489909);
  return -(1 + (high & 0xfff) * 2 ** 32 + (low >>> 0));
}
