import type {
  AppCommand,
  CommandContext,
  CommandHandler,
  CommandId,
  CommandSurface,
  SurfaceCommandId,
} from "@corvane/agent";
import { createBindingStack } from "../store/bindingStack.ts";
import { createCurrentValue } from "../store/currentValue.ts";
import { createEventChannel } from "../store/eventChannel.ts";
import { createRegistry } from "../store/registry.ts";
import { detectKeyboardPlatform } from "./keyboardPlatform.ts";

/** What the page shows at this moment, as far as shortcuts depend on it. */
export interface KeyboardScope {
  readonly workspace: boolean;
  /** The workspace shows its editors, not another view. */
  readonly editors: boolean;
  readonly focusTarget: CommandSurface;
}

type BoundContext = Omit<CommandContext, "source" | "isRepeat" | "nativeEdit"> & {
  readonly nativeEdit: (...args: Parameters<CommandContext["nativeEdit"]>) => Promise<void>;
};

/** What the workspace gives the router to work with. */
export interface KeyboardCommandContext {
  readonly bindings: { readonly [Id in CommandId]?: AppCommand };
  /** Null while there is no workspace: nobody is signed in, or it isn't ready. */
  readonly readScope: () => KeyboardScope | null;
  readonly isFlagEnabled: (flag: string) => boolean;
  readonly context: BoundContext;
}

/** A holder of what is newest, such as a React ref. */
export interface Latest<Value> {
  readonly current: Value;
}

/** Plays notes on the keyboard, for example. */
export interface KeyHandler {
  /** Answers whether it took the key. */
  readonly onKeyDown: (event: KeyboardEvent) => boolean;
  readonly onKeyUp?: (event: KeyboardEvent) => void;
  /** Nobody will tell of the keys that are down now. */
  readonly onReleaseAll?: () => void;
}

/** What an editor does with a command instead of the command itself. */
export type FocusSurfaceOverrides = { readonly [Id in CommandId]?: CommandHandler } & {
  /** Takes Page Up, Page Down, Home and End where the browser has nothing to scroll. */
  readonly scroll?: (key: string) => void;
};

/** The same of a whole editor, which handles every command that its row promises. */
export type SurfaceCommands<Surface extends CommandSurface> = Readonly<
  Record<SurfaceCommandId<Surface>, CommandHandler>
>;

export const keyboardCommandContext = createCurrentValue<KeyboardCommandContext>();
export const observedKeys = createEventChannel<KeyboardEvent>("keys");
export const escapeHandlers = createBindingStack<{ readonly onEscape: () => void; readonly modal: boolean }>();
export const keyHandlers = createRegistry<Latest<KeyHandler>>();

export const keyboardRouterState = {
  platform: detectKeyboardPlatform(),
  focusSurfaces: {
    arrangement: createRegistry<Latest<FocusSurfaceOverrides>>(),
    "piano-roll": createRegistry<Latest<FocusSurfaceOverrides>>(),
  },
  /** What ends a command that lasts as long as its key is held, by the key's place on the keyboard. */
  pendingReleases: new Map<string, () => void>(),
  lastEditable: null as Element | null,
  uninstall: null as (() => void) | null,
};
