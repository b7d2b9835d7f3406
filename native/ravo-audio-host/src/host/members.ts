import { isFiniteNumber, isNonEmptyText } from "@corvane/sound-catalog";
import { invalidRequest } from "./hostError.ts";

/** The fields of a request, not yet validated. */
export type Members = Readonly<Record<string, unknown>>;

export function textMember(members: Members, name: string): string {
  const value = members[name];
  if (!isNonEmptyText(value)) throw invalidRequest(`${name} must be a text that is not empty`);
  return value;
}

export function numberMember(members: Members, name: string): number {
  const value = members[name];
  if (!isFiniteNumber(value)) throw invalidRequest(`${name} must be a finite number`);
  return value;
}

/** Undefined when the member is missing; null means the same. */
export function optional<Value>(
  read: (members: Members, name: string) => Value,
  members: Members,
  name: string,
): Value | undefined {
  return members[name] === undefined || members[name] === null ? undefined : read(members, name);
}
