import type { AuthUser } from "@corvane/api-contracts";

/** What the user is called, as far as the account tells. */
export function accountDisplayName(user: Pick<AuthUser, "email" | "user_metadata"> | null | undefined): string {
  const { full_name, name } = user?.user_metadata ?? {};
  return full_name?.trim() || name?.trim() || user?.email?.trim() || "Account";
}
