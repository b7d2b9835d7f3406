import type { SidebarGroupBy } from "@corvane/agent";
import { useUserSetting, useUserSettingsActions } from "@corvane/page/settings";

/** Whether agents stand under their projects, or all in one list by time. */
export function useSidebarGroupBy() {
  const groupBy = useUserSetting("sidebar_group_by");
  const { updateUserSettings } = useUserSettingsActions();
  return { groupBy, setGroupBy: (next: SidebarGroupBy) => updateUserSettings({ sidebar_group_by: next }) };
}
