/** The value when it is one of the choices, else the first of them. */
export function resolveChoice<const Choice extends string>(choices: readonly Choice[], value: unknown): Choice {
  return choices.find((choice) => choice === value) ?? choices[0];
}
