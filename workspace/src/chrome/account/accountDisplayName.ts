import type { AuthUser, ProfileRow } from "@corvane/api-contracts";

/** What the user is called, as far as profile and account tell. */
export function accountDisplayName(
  user: Pick<AuthUser, "email" | "user_metadata"> | null | undefined,
  profile?: Pick<ProfileRow, "full_name"> | null,
): string {
  const { full_name, name } = user?.user_metadata ?? {};
  return profile?.full_name?.trim() || full_name?.trim() || name?.trim() || user?.email?.trim() || "Account";
}
