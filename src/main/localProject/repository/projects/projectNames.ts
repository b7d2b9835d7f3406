export const UNTITLED_PROJECT_PREFIX = "Untitled";
export const UNTITLED_PROJECT_REGEX = /^Untitled (\d+)$/;
/** The base may itself end in such a suffix: "Song (2) (3)". */
export const CONFLICT_SUFFIX_REGEX = /^(.*) \((\d+)\)$/s;

/** The name of a new or renamed project: the requested one, with a number when it is in use. */
export function resolveAutoProjectName(usedNames: readonly string[], requested: string | null | undefined): string {
  const base = requested?.trim() || formatUntitledProjectName(findNextUntitledProjectNumber(usedNames));
  return resolveConflictFreeName(base, usedNames);
}

/** "Song" is "Song (2)" when there is a "Song" already. */
export function resolveConflictFreeName(requested: string, usedNames: readonly string[]): string {
  const name = requested.trim();
  const used = new Set(usedNames.map((usedName) => usedName.trim()));
  if (name === "" || !used.has(name)) return name;
  const [, base, digits] = CONFLICT_SUFFIX_REGEX.exec(name) ?? ["", name, "1"];
  // Past a certain size a number plus one is the number itself, and the search would never end.
  let number = BigInt(digits as string) + 1n;
  if (number < 2n) number = 2n;
  while (used.has(`${base} (${number})`)) number += 1n;
  return `${base} (${number})`;
}

export function findNextUntitledProjectNumber(usedNames: readonly string[]): number {
  const taken = new Set(usedNames.map((name) => Number(UNTITLED_PROJECT_REGEX.exec(name.trim())?.[1])));
  let number = 1;
  while (taken.has(number)) number += 1;
  return number;
}

export function formatUntitledProjectName(number: number): string {
  return `${UNTITLED_PROJECT_PREFIX} ${number}`;
}
