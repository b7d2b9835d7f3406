import type { AppCommand, CommandContext, CommandHandler, CommandOutcome, CommandSource } from "@corvane/agent";
import { messageOf } from "../log/messageOf.ts";
import { type KeyboardCommandContext, type KeyboardScope, keyboardRouterState } from "./routerState.ts";

/**
 * Runs what the focused editor makes of a command, else the command itself. A failure is told to the user, whenever it
 * comes: neither the promise nor the release that this answers ever fails.
 */
export function runCommandBinding(
  command: AppCommand,
  bound: KeyboardCommandContext,
  source: CommandSource,
  scope: KeyboardScope | null,
  isRepeat = false,
): CommandOutcome {
  const context: CommandContext = { ...bound.context, source, isRepeat };
  const report = (error: unknown) => reportCommandFailure(context, error);
  try {
    const override = findOverride(command, scope);
    const overridden = override ? override(context) : "pass";
    const outcome = overridden === "pass" && command.run ? command.run(context) : overridden;
    if (outcome instanceof Promise) return outcome.catch(report);
    return typeof outcome === "function" ? () => callReporting(outcome, report) : outcome;
  } catch (error) {
    report(error);
    return undefined;
  }
}

/** What the focused editor does instead of the command. */
export function findOverride({ id, surfaces }: AppCommand, scope: KeyboardScope | null): CommandHandler | undefined {
  if (!scope || surfaces?.[scope.focusTarget] === undefined) return undefined;
  return keyboardRouterState.focusSurfaces[scope.focusTarget].snapshot().at(-1)?.current[id];
}

export function reportCommandFailure({ notify }: Pick<CommandContext, "notify">, error: unknown): void {
  notify("warning", messageOf(error, "That command failed"));
}

function callReporting(action: () => void, report: (error: unknown) => void) {
  try {
    action();
  } catch (error) {
    report(error);
  }
}
