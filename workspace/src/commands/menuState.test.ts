/*
 * Follows the menu state that `publishMenuState` sends through a stubbed desktop bridge while
 * project navigation is bound and then released.
 */
import type { ApplicationMenuState } from "@corvane/agent";
import { expect, it, onTestFinished, vi } from "vitest";
import { bindAgentStore } from "../boot/agentStore.ts";
import { publishMenuState } from "./menuState.ts";
import { bindProjectNavigation } from "./projectNavigation.ts";

it("greys out what can't be done until there is a workspace", async () => {
  bindAgentStore();
  let shown: ApplicationMenuState = {};
  const invoke = vi.fn(async (_: string, state: ApplicationMenuState) => {
    shown = state;
    return { ok: true };
  });
  vi.stubGlobal("corvaneDesktop", { appMenu: { invoke } });
  onTestFinished(publishMenuState());
  const usable = () => ["project.new", "app.settings", "app.about", "edit.paste"].map((id) => shown[id]?.enabled);
  // False is sent for what is out of reach; undefined means that no `enabled` was sent for the
  // command.
  expect(usable()).toEqual([false, false, undefined, undefined]);
  const leave = bindProjectNavigation(async () => "completed");
  // A change within 100 ms of the last publishing is sent by a timer, so the result has to be
  // waited for.
  await vi.waitFor(() => expect(usable()).toEqual([undefined, undefined, undefined, undefined]));
  leave();
  await vi.waitFor(() => expect(usable()).toEqual([false, false, undefined, undefined]));
});
