/** As much of JSON Schema as the tools' inputs use. */
export interface ObjectSchema {
  readonly type?: "object" | "array" | "string" | "number" | "integer" | "boolean";
  readonly properties?: Readonly<Record<string, ObjectSchema>>;
  readonly required?: string[];
  readonly additionalProperties?: boolean;
  readonly items?: ObjectSchema;
  readonly anyOf?: ObjectSchema[];
  readonly oneOf?: ObjectSchema[];
  readonly const?: string | number | boolean;
  readonly enum?: (string | number | boolean)[];
  readonly $schema?: string;
}

/**
 * One object that takes every one of the forms: providers refuse a whole request over a union where they want an object.
 * It also takes mixtures of them, which the studio's page then refuses.
 */
export function mergeForms(forms: readonly ObjectSchema[]): ObjectSchema {
  const flat = flatten(forms);
  const names = [...new Set(flat.flatMap(({ properties = {} }) => Object.keys(properties)))];
  return {
    type: "object",
    properties: Object.fromEntries(
      names.map((name) => [name, mergeValues(flat.flatMap(({ properties }) => properties?.[name] ?? []))]),
    ),
    required: names.filter((name) => flat.every(({ required }) => required?.includes(name))),
    additionalProperties: false,
  };
}

/** `The input has one of these forms: {action: "play", startPositionBeats?}; {action: "stop"}` */
export function describeForms(what: string, forms: readonly ObjectSchema[]): string {
  const texts = flatten(forms).map(({ properties = {}, required = [] }) => {
    const fields = Object.entries(properties).map(([name, { const: value }]) => {
      const isOptional = required.includes(name) ? "" : "?";
      return value === undefined ? `${name}${isOptional}` : `${name}${isOptional}: ${JSON.stringify(value)}`;
    });
    return `{${fields.join(", ")}}`;
  });
  return `${what} has one of these forms: ${texts.join("; ")}`;
}

const flatten = (forms: readonly ObjectSchema[]): ObjectSchema[] =>
  forms.flatMap((form) => (form.anyOf || form.oneOf ? flatten(form.anyOf ?? form.oneOf ?? []) : form));

function mergeValues(values: readonly ObjectSchema[]): ObjectSchema {
  const different = [...new Map(values.map((value) => [JSON.stringify(value), value])).values()];
  if (different.length === 1) return different[0];
  const choices = different.map((value) => (value.const === undefined ? value.enum : [value.const]));
  if (choices.every((choice) => choice !== undefined)) {
    return { type: different[0].type, enum: [...new Set(choices.flat())] };
  }
  return { anyOf: different };
}
