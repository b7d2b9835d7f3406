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
    if (last && last.context === context) return last.value;
    const value = build(owner, context);
    known.set(owner, { context, value });
    return value;
  };
}
