/*
 * Keeps each user's settings as one JSON text in a row. A read fills in null for what the text
 * lacks; a change is merged into what was read and replaces the row.
 */
import { forOwnKeySettings } from "@corvane/agent-contracts";
import { userSettingsRowSchema } from "@corvane/api-contracts";
import type { z } from "zod";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";

export type UserSettings = z.infer<typeof userSettingsRowSchema>;

const NOTHING_CHOSEN = {
  selected_model: null,
  ...forOwnKeySettings(() => null),
  agent_can_download_instruments: null,
};

export const settingsChangeSchema = userSettingsRowSchema.omit({ user_id: true, updated_at: true }).partial();

/** Null when the user has never changed any. */
export function readUserSettings(db: ServiceDatabase, userId: string): UserSettings | null {
  const row = statement<{ settings: string; updated_at: number }>(
    db,
    "SELECT settings, updated_at FROM user_settings WHERE user_id = ?",
  ).get(userId);
  if (!row) return null;
  const updatedAt = new Date(row.updated_at).toISOString();
  // Later parts win: a setting that the stored text lacks stays null, and the id and the time come
  // from outside the text.
  return { ...NOTHING_CHOSEN, ...JSON.parse(row.settings), user_id: userId, updated_at: updatedAt };
}

export function changeUserSettings(
  db: ServiceDatabase,
  userId: string,
  change: z.infer<typeof settingsChangeSchema>,
): void {
  // One transaction, so that no other change comes between the read and the write and gets lost.
  db.transaction(() => {
    // For a user without a row this spreads null, which adds nothing: only the change is stored.
    const { user_id: _, updated_at: __, ...settings } = { ...readUserSettings(db, userId), ...change } as UserSettings;
    const write = statement(
      db,
      "INSERT OR REPLACE INTO user_settings (user_id, settings, updated_at) VALUES (?, ?, ?)",
    );
    write.run(userId, JSON.stringify(settings), Date.now());
  })();
}
