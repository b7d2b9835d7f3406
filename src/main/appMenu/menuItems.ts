import { COMMAND_IDS, COMMANDS, type CommandDefinition } from "@corvane/agent";

/** A command of the page that has a place in the application's menu. */
export interface MenuRow {
  readonly id: string;
  readonly section: string;
  readonly order: number;
  readonly label: string;
  readonly accelerator: string | null;
  /** The feature that the command belongs to; without that feature it isn't shown. */
  readonly flag: string | null;
  readonly checkbox: boolean;
  /** The page says when it can be used. */
  readonly stateful: boolean;
  /** Any text field can do it, whatever else the page shows. */
  readonly native: boolean;
}

export const MENU_ITEMS: readonly MenuRow[] = COMMAND_IDS.flatMap((id) => menuRow(id, COMMANDS[id])).sort(
  (a, b) => a.order - b.order,
);

function menuRow(id: string, command: CommandDefinition): MenuRow[] {
  const { label, keys, menu, flag = null, checkbox = false, stateful = false, native } = command;
  if (!menu) return [];
  const accelerator = keys[0]?.replace("Mod", "CmdOrCtrl") ?? null;
  return [{ id, ...menu, label, accelerator, flag, checkbox, stateful, native: native !== undefined }];
}
