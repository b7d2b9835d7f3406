/** Evidence is sent as text of limited length, so it has no more digits than it has meaning. */
export function rounded<Value extends number | null>(value: Value, digits = 3): Value {
  return (value === null ? null : Math.round(value * 10 ** digits) / 10 ** digits) as Value;
}
