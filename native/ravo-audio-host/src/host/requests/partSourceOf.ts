import { allowedInput } from "../allowedFolders.ts";
import type { PartSource } from "../jobs/partSource.ts";
import { type Members, textMember } from "../members.ts";

/** From the request's line, or from a file that it names. Undefined when there is neither. */
export async function partSourceOf(
  members: Members,
  name: "plan" | "playbackPlan" | "setupBatch",
  folders: readonly string[],
): Promise<PartSource | undefined> {
  if (members[name] !== undefined) return { part: members[name] };
  const path = `${name}FilePath`;
  if (members[path] === undefined) return undefined;
  return { file: await allowedInput(textMember(members, path), folders) };
}
