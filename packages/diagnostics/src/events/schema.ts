/** What a value must be. Written out here, since these few rules also run in the script that every page load begins with. */
export interface Schema<T> {
  /** Answers the clean value and reports whatever is wrong with it. */
  check(value: unknown, report: Report): T;
  /** Throws a `DiagnosticSchemaError`. */
  parse(value: unknown): T;
  /**
   * Returns bad input as a failure with all its issues instead of throwing.
   */
  safeParse(value: unknown): { success: true; data: T } | { success: false; error: DiagnosticSchemaError };
}

export interface SchemaIssue {
  readonly path: readonly string[];
  readonly message: string;
}

export class DiagnosticSchemaError extends Error {
  override readonly name = "DiagnosticSchemaError";
  readonly issues: readonly SchemaIssue[];

  constructor(issues: readonly SchemaIssue[]) {
    // Joins all issues into one line: path ["a", "b"] with "Unknown member" becomes "a.b: Unknown
    // member", and an issue about the whole value, whose path is empty, shows its message alone.
    super(issues.map(({ path, message }) => (path.length ? `${path.join(".")}: ${message}` : message)).join("; "));
    this.issues = issues;
  }
}

type Report = (message: string, path?: readonly string[]) => void;
type Members<T> = { readonly [Name in keyof T]: Schema<T[Name]> };

/**
 * Derives both ways of parsing from one check. Success depends only on whether the check reported
 * anything, so a check that returns a substitute without a report passes as valid.
 */
export function schema<T>(check: Schema<T>["check"]): Schema<T> {
  const safeParse: Schema<T>["safeParse"] = (value) => {
    const issues: SchemaIssue[] = [];
    // Issues gather in a list of this one call, so a schema keeps no state between values and can
    // be shared.
    const data = check(value, (message, path = []) => issues.push({ path, message }));
    return issues.length ? { success: false, error: new DiagnosticSchemaError(issues) } : { success: true, data };
  };
  return {
    check,
    safeParse,
    parse(value) {
      const result = safeParse(value);
      if (!result.success) throw result.error;
      return result.data;
    },
  };
}

/** Refuses members that it doesn't know: a text that slipped in would leave the machine unread. */
export function strictRecord<Required, Optional>(
  required: Members<Required>,
  optional: Members<Optional>,
): Schema<Required & Partial<Optional>> {
  // A name given in both groups takes the optional schema, because the later spread wins.
  const members = { ...required, ...optional } as Record<string, Schema<unknown>>;
  return schema((value, report) => {
    const result: Record<string, unknown> = {};
    // An array is an object to typeof and needs its own test. The early return leaves one issue
    // instead of one more for each missing member.
    if (typeof value !== "object" || value === null || Array.isArray(value)) {
      report("Expected a record");
      return result as Required & Partial<Optional>;
    }
    for (const [name, member] of Object.entries(members)) {
      const given = (value as Record<string, unknown>)[name];
      // An optional member that is undefined gets no key in the result at all, whereas null still
      // goes to its schema. A required one that is absent is checked as undefined.
      if (given === undefined && name in optional) continue;
      // Each level puts its own name in front, so an issue at ["b"] inside member "a" arrives as
      // ["a", "b"].
      result[name] = member.check(given, (message, path = []) => report(message, [name, ...path]));
    }
    // Object.hasOwn matters here: with `in`, a member called "toString" would count as known
    // through the prototype.
    for (const name of Object.keys(value)) if (!Object.hasOwn(members, name)) report("Unknown member", [name]);
    return result as Required & Partial<Optional>;
  });
}

/**
 * The compiler can't link the test to T, so the caller must see that they agree. A refused value
 * is still returned, and safeParse drops it because of the report.
 */
export function where<T>(accepts: (value: unknown) => boolean, message: string): Schema<T> {
  return schema((value, report) => {
    if (!accepts(value)) report(message);
    return value as T;
  });
}

export const anything = where<unknown>(() => true, "");
export const truth = where<boolean>((value) => typeof value === "boolean", "Expected true or false");

export function oneOf<const T extends string | number>(...values: T[]): Schema<T> {
  return where((value) => values.includes(value as T), `Expected ${values.join(", ")}`);
}

/**
 * Both bounds are included. NaN, infinities and digits in a string fail Number.isInteger.
 */
export function wholeNumber(least: number, most: number): Schema<number> {
  return where(
    (value) => Number.isInteger(value) && (value as number) >= least && (value as number) <= most,
    `Expected a whole number from ${least} to ${most}`,
  );
}

/**
 * The length is tested first, so a text that is too long never reaches the pattern. Pass patterns
 * without the g or y flag, since those make test() remember its position from one value to the
 * next.
 */
export function textLike(pattern: RegExp, message: string, longest = Number.POSITIVE_INFINITY): Schema<string> {
  return where((value) => typeof value === "string" && value.length <= longest && pattern.test(value), message);
}
