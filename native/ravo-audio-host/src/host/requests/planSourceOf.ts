import { allowedInput } from "../allowedFolders.ts";
import type { PlanSource } from "../jobs/planSource.ts";
import { type Members, textMember } from "../members.ts";

/** The request's plan, from its line or from a file. Undefined when there is neither. */
export async function planSourceOf(
  members: Members,
  name: "plan" | "playbackPlan",
  folders: readonly string[],
): Promise<PlanSource | undefined> {
  if (members[name] !== undefined) return { plan: members[name] };
  const path = `${name}FilePath`;
  if (members[path] === undefined) return undefined;
  return { file: await allowedInput(textMember(members, path), folders) };
}
