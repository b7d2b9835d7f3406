import { inspect } from "node:util";

export function formatMainConsoleArgs(args: readonly unknown[]): string {
  return args.map(textOf).join(" ");
}

function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  if (value instanceof Error) {
    const summary = `${value.name}: ${value.message}`;
    return value.stack ? `${summary}\n${value.stack}` : summary;
  }
  try {
    return inspect(value, { depth: 2, compact: true, breakLength: Number.POSITIVE_INFINITY, maxStringLength: 400 });
  } catch {
    return String(value);
  }
}
