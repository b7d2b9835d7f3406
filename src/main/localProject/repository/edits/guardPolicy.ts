import type { OperationMetadata } from "@corvane/agent";

/** Whether an entry's expected versions had to match, or stood for whatever versions there were. */
export type GuardPolicy = "strict" | "latest";

/** Where an entry of the operation log keeps the policy of the request that made it, within its metadata. */
export const GUARD_POLICY_METADATA_KEY = "__guardPolicy";

/** Entries from before there was a choice count as "latest". */
export function readEntryGuardPolicy({ metadata }: { readonly metadata?: OperationMetadata }): GuardPolicy {
  return metadata?.[GUARD_POLICY_METADATA_KEY] === "strict" ? "strict" : "latest";
}
