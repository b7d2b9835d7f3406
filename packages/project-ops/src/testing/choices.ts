/** Choices that follow from a list of numbers: a failing case shrinks to the first of everything. */
export interface Choices {
  /** One of the items, of which there must be any. */
  pick<Item>(items: readonly Item[]): Item;
  /** Some of the items, in their order. */
  some<Item>(items: readonly Item[]): Item[];
  /** True for one in so many. */
  once(inSoMany: number): boolean;
  newId(): string;
}

export function choicesFrom(numbers: readonly number[]): Choices {
  let used = 0;
  const next = () => numbers[used++ % Math.max(1, numbers.length)] ?? 0;
  return {
    pick: (items) => items[next() % items.length]!,
    some: (items) => {
      const mask = next();
      return items.filter((_, index) => (mask >> (index % 16)) % 2 === 1);
    },
    once: (inSoMany) => next() % inSoMany === inSoMany - 1,
    // Any order of ids, for nothing may depend on it.
    newId: () => `${hex(next())}${hex(next())}-0000-4000-8000-${hex(next())}${hex(next())}${hex(used)}`,
  };
}

function hex(number: number): string {
  return (number % 0x1_00_00).toString(16).padStart(4, "0");
}
