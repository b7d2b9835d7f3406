import { ExportServiceError } from "../export/index.ts";

const MAX_DEPTH = 256;
/** What a code unit takes at most, as an escape. */
const CODE_UNIT_BYTES = 6;

/** The same text for the same content: fields in the order of their code units, and none that is absent. */
export function stringifyStable(value: unknown): string {
  if (value === undefined) return "null";
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  if (Array.isArray(value)) return `[${Array.from(value, (element) => stringifyStable(element)).join(",")}]`;
  const fields = presentFields(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return `{${fields.map(([name, content]) => `${JSON.stringify(name)}:${stringifyStable(content)}`).join(",")}}`;
}

const presentFields = (record: object) => Object.entries(record).filter(([, content]) => content !== undefined);

interface ByteBudget {
  remaining: number;
}

/** Takes from the budget what the value's text may need, and fails before anybody writes a text that is too long. */
export function estimateJsonBytes(value: unknown, budget: ByteBudget, ancestors = new Set<object>()): void {
  if (ancestors.size > MAX_DEPTH) throw new ExportServiceError("Project bundle metadata is too deeply nested.");
  if (typeof value !== "object" || value === null) {
    charge(budget, scalarBytes(value));
    return;
  }
  if (ancestors.has(value)) throw new ExportServiceError("Project bundle metadata contains a cycle.");
  ancestors.add(value);
  charge(budget, 2);
  if (Array.isArray(value)) {
    charge(budget, Math.max(0, value.length - 1));
    for (const element of value) estimateJsonBytes(element, budget, ancestors);
  } else {
    for (const [index, [name, content]] of presentFields(value).entries()) {
      charge(budget, Math.min(index, 1) + CODE_UNIT_BYTES * name.length + 3);
      estimateJsonBytes(content, budget, ancestors);
    }
  }
  ancestors.delete(value);
}

function scalarBytes(value: unknown): number {
  switch (typeof value) {
    case "string":
      return CODE_UNIT_BYTES * value.length + 2;
    case "number":
      return 32;
    case "boolean":
      return 5;
    case "undefined":
    case "object":
      return 4;
    default:
      throw new ExportServiceError("Project bundle metadata contains an unsupported value.");
  }
}

function charge(budget: ByteBudget, bytes: number): void {
  budget.remaining -= bytes;
  if (budget.remaining < 0) throw metadataTooLarge();
}

export const metadataTooLarge = () =>
  new ExportServiceError("Project bundle metadata exceeds the supported size limit.");
