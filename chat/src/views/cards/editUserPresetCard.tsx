/*
 * Gives edit_user_preset a Card of its own, which needs only the part.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";
import { UserPresetToolCard } from "./UserPresetToolCard.tsx";

export const editUserPresetCard: ToolCallCardEntry = {
  tool: "edit_user_preset",
  Card: ({ part }) => <UserPresetToolCard part={part} />,
};
