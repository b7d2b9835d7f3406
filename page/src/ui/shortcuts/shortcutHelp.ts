/*
 * Turns the command table into titled sections of labels and key texts for one platform. One
 * filter, `section`, runs over all command ids for each group and then for each surface, in the
 * order in which the two title tables are written. Sections that end up without rows are dropped
 * last, so a caller gets no empty headings.
 */
import { COMMAND_IDS, COMMANDS, type CommandDefinition, type CommandId } from "@corvane/agent";
import { detectKeyboardPlatform } from "../../keyboard/index.ts";
import { formatCommandShortcuts } from "./commandShortcuts.ts";

export interface ShortcutHelpSection {
  readonly title: string;
  readonly rows: readonly { readonly label: string; readonly keys: string }[];
}

const SHORTCUT_GROUP_TITLES = { general: "General", "detail-panel": "Detail Panel", view: "View" } as const;
const SHORTCUT_SURFACE_TITLES = { arrangement: "Arrangement", "piano-roll": "Piano roll" } as const;

/** All commands that have a shortcut, where a user looks for them. */
export function buildShortcutHelpSections(
  platform = detectKeyboardPlatform(),
  isFlagEnabled: (flag: string) => boolean = () => false,
): ShortcutHelpSection[] {
  const section = (title: string, belongs: (command: CommandDefinition) => boolean): ShortcutHelpSection => {
    const rows = COMMAND_IDS.filter((id) => {
      const command: CommandDefinition = COMMANDS[id];
      // Without `isFlagEnabled` from the caller, a command that has a flag is left out, as the
      // default answers false.
      return belongs(command) && command.keys.length > 0 && (!command.flag || isFlagEnabled(command.flag));
    });
    return { title, rows: rows.map((id) => ({ label: plainLabel(id), keys: formatCommandShortcuts(id, platform) })) };
  };
  const groups = entriesOf(SHORTCUT_GROUP_TITLES).map(([group, title]) =>
    section(title, (command) => command.group === group),
  );
  // A command with a group is passed over, so it isn't listed twice. One with both surfaces
  // appears under each.
  const surfaces = entriesOf(SHORTCUT_SURFACE_TITLES).map(([surface, title]) =>
    section(title, (command) => !command.group && command.surfaces?.[surface] !== undefined),
  );
  return [...groups, ...surfaces].filter(({ rows }) => rows.length > 0);
}

/** "…" promises a dialog, which helps in a menu only. */
const plainLabel = (id: CommandId) => COMMANDS[id].label.replace(/…$/, "");

const entriesOf = <Key extends string>(titles: Readonly<Record<Key, string>>) =>
  Object.entries(titles) as [Key, string][];
