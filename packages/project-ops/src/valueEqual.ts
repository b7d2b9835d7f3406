/**
 * Whether both would be written as the same JSON, whatever the order of their members. An absent value equals only
 * another absent one, and null isn't absent.
 */
export function valuesEqual(left: unknown, right: unknown): boolean {
  return left === undefined || right === undefined ? left === right : equalAsJson(left, right);
}

/** Two texts would take longer to write than the values take to compare, and a whole project is compared at times. */
function equalAsJson(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  // A clip's text is long, and no two texts are written as the same JSON.
  if (typeof left === "string" && typeof right === "string") return false;
  if (typeof left !== "object" || typeof right !== "object" || left === null || right === null) {
    return scalarText(left) === scalarText(right);
  }
  if (Array.isArray(left) || Array.isArray(right)) {
    if (!Array.isArray(left) || !Array.isArray(right) || left.length !== right.length) return false;
    return left.every((item, index) => equalAsJson(item, right[index]));
  }
  return sameMembers(left as Members, right as Members);
}

type Members = Readonly<Record<string, unknown>>;

function sameMembers(left: Members, right: Members): boolean {
  let count = 0;
  for (const key in left) {
    if (left[key] === undefined) continue;
    count += 1;
    // An id such as "toString" would find what every record inherits.
    if (!Object.hasOwn(right, key) || right[key] === undefined || !equalAsJson(left[key], right[key])) return false;
  }
  for (const key in right) if (right[key] !== undefined) count -= 1;
  return count === 0;
}

/** As JSON has it, a number that isn't finite is null, and so is a missing item of a list. */
function scalarText(value: unknown): string {
  return typeof value === "object" && value !== null ? "" : (JSON.stringify(value) ?? "null");
}
