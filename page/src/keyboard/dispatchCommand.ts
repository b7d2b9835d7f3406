import type { CommandId, CommandSource } from "@corvane/agent";
import { decideBinding } from "./decideBinding.ts";
import { goOnFromPressedBeside, refuseBesideClips } from "./pressedBeside.ts";
import { keyboardCommandContext } from "./routerState.ts";
import { reportCommandFailure, runCommandBinding } from "./runCommand.ts";

/** Runs a command that was chosen from a menu or with a button. Answers whether anything was done, once it is done. */
export async function dispatchCommand(id: CommandId, source: CommandSource = "ui"): Promise<boolean> {
  const bound = keyboardCommandContext.current();
  const command = bound?.bindings[id];
  if (!bound || !command) return false;
  const scope = bound.readScope();
  const decision = decideBinding(command, { source, target: document.activeElement, scope, isRepeat: false });
  if (decision === "reject") return false;
  if (decision === "native" && command.native) {
    await bound.context.nativeEdit(command.native).catch((error) => reportCommandFailure(bound.context, error));
    return true;
  }
  // The window's menu means what its keys mean. A clip's own menu means the clip.
  const isOfWindow = source !== "ui";
  if (isOfWindow && refuseBesideClips(id, document.activeElement ?? document.body, bound.context.notify)) return false;
  const outcome = runCommandBinding(command, bound, source, scope);
  if (outcome === "pass") return false;
  if (isOfWindow) goOnFromPressedBeside(id);
  if (typeof outcome === "function") outcome();
  else await outcome;
  return true;
}
