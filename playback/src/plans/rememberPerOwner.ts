import { isRecord } from "@corvane/sound-catalog";

/**
 * Builds what belongs to an object once, for as long as the object lives and the rest is the same: after an edit, only
 * what the edit has changed is built again.
 */
export function rememberPerOwner<Owner extends object, Value, Context = void>(
  build: (owner: Owner, context: Context) => Value,
): (owner: Owner, context: Context) => Value {
  const known = new WeakMap<Owner, { readonly context: Context; readonly value: Value }>();
  return (owner, context) => {
    const last = known.get(owner);
    if (last && isSame(last.context, context)) return last.value;
    const value = build(owner, context);
    known.set(owner, { context, value });
    return value;
  };
}

/** Records with the same members are the same, whoever has made them. */
function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (!isRecord(one) || !isRecord(other)) return false;
  const keys = Object.keys(one);
  return keys.length === Object.keys(other).length && keys.every((key) => one[key] === other[key]);
}
