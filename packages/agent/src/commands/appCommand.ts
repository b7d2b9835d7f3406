import type { NativeEditAction } from "../edges/appMenu.ts";
import type { CommandId } from "./commandTable.ts";

/** The editors that handle commands by themselves while they are shown. */
export type CommandSurface = "arrangement" | "piano-roll";

export type CommandSource = "key" | "menu" | "menu-accelerator" | "ui";

/** What is known of a command before the page is there: main menu, shortcuts and help are made from it. */
export interface CommandDefinition {
  readonly label: string;
  /** Chords like "Mod+Shift+Z"; the first one is shown in hints and in the menu. */
  readonly keys: readonly string[];
  /** Where its keys are live. */
  readonly scope: "app" | "workspace" | "editors";
  /** Its keys also work while the focus is in a text field. */
  readonly typing?: "allowed";
  /** A held key doesn't run it again. */
  readonly repeat?: false;
  /** Its keys are taken before the page's own controls see them. */
  readonly preempt?: true;
  readonly signedOut?: "allowed";
  /** Its section in the shortcuts help. */
  readonly group?: "general" | "detail-panel" | "view";
  readonly menu?: { readonly section: string; readonly order: number };
  readonly feature:
    | "projects"
    | "settings"
    | "clips-and-notes"
    | "workspace-layout"
    | "playback"
    | "recording-and-import"
    | "export";
  readonly native?: NativeEditAction;
  /** What the editors do with it. */
  readonly surfaces?: { readonly [Surface in CommandSurface]?: string };
  /** The feature flag without which the command doesn't exist. */
  readonly flag?: string;
  /** Whether it can be used, and whether it is checked, changes while the studio runs: the page tells the menu. */
  readonly stateful?: true;
  /** A toggle: its menu item has a check mark. */
  readonly checkbox?: true;
}

/** What a notice offers to do. */
export interface NoticeAction {
  readonly label: string;
  run(): void;
}

export interface CommandContext {
  /** Opens the project, and then does the next step in it. */
  navigateToProject(projectId: string, projectName: string, then?: () => void): Promise<void>;
  notify(tone: "info" | "success" | "warning" | "error", message: string, action?: NoticeAction): void;
  nativeEdit(action: NativeEditAction): void;
  readonly source: CommandSource;
  /** The key is held, and has run it before. */
  readonly isRepeat: boolean;
}

/**
 * What running a command gives back: nothing when it is done, a promise while it works, a function that the release
 * of the same key calls, or "pass" when it didn't handle the call and the next candidate may.
 */
export type CommandOutcome = undefined | "pass" | (() => void) | Promise<unknown>;
export type CommandHandler = (context: CommandContext) => CommandOutcome;

export interface AppCommand extends CommandDefinition {
  readonly id: CommandId;
  /** Asked anew at every use. */
  readonly enabled?: () => boolean;
  readonly checked?: () => boolean;
  /** Absent where only editors or the platform's own edit action handle the command. */
  readonly run?: CommandHandler;
}
