/** Below zero when `a` is older. "1.4.0-nightly.3" comes before "1.4.0", and build marks ("+…") don't count. */
export function compareVersions(a: string, b: string): number {
  const [one, other] = [parse(a), parse(b)];
  return compareParts(one.release, other.release) || comparePrereleases(one.prerelease, other.prerelease);
}

function parse(version: string): { release: string[]; prerelease: string[] } {
  const [, release, prerelease] = /^([^-+]*)(?:-([^+]*))?/.exec(version)!;
  return { release: release.split("."), prerelease: prerelease ? prerelease.split(".") : [] };
}

function comparePrereleases(a: string[], b: string[]): number {
  if (a.length === 0 || b.length === 0) return b.length - a.length;
  return compareParts(a, b);
}

/** Numbers come before words, and what has more parts after what it begins with. */
function compareParts(a: string[], b: string[]): number {
  for (const [index, part] of a.entries()) {
    const other = b[index];
    if (other === undefined) return 1;
    if (part === other) continue;
    const [isNumber, isOtherNumber] = [isWhole(part), isWhole(other)];
    if (isNumber && isOtherNumber) return Number(part) - Number(other);
    if (isNumber !== isOtherNumber) return isNumber ? -1 : 1;
    return part < other ? -1 : 1;
  }
  return a.length - b.length;
}

const isWhole = (part: string) => /^\d+$/.test(part);
