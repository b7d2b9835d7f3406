/** Rounds a value to the digits that mean something: the evidence is sent as text of limited length. */
export function rounded<Value extends number | null>(value: Value, digits = 3): Value {
  return (value === null ? null : Math.round(value * 10 ** digits) / 10 ** digits) as Value;
}
