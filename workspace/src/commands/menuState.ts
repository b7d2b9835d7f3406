import { type AppCommand, type ApplicationMenuState, appMenuEdge, createEdgeClient } from "@corvane/agent";
import { subscribeAppViewChanges } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { onHistoryAvailability } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { commandRegistry } from "./commandRegistry.ts";
import { isFlagEnabled } from "./isFlagEnabled.ts";

/** What of the commands the main menu has to show. */
export function buildMenuState(commands: Readonly<Record<string, AppCommand>> = commandRegistry): ApplicationMenuState {
  const shown = Object.values(commands).filter(
    ({ menu, enabled, checked, flag }) => menu && (enabled || checked || flag),
  );
  return Object.fromEntries(
    shown.map(({ id, enabled, checked, flag }) => [
      id,
      {
        ...(flag && { visible: isFlagEnabled(flag) }),
        ...(enabled && { enabled: enabled() }),
        ...(checked && { checked: checked() }),
      },
    ]),
  );
}

/** Keeps the main menu up to date, until the operation that it answers is called. */
export function publishMenuState(): () => void {
  const menu = createEdgeClient(appMenuEdge, () => desktopBridge()!.appMenu.invoke);
  let sent = "";
  function publish(): void {
    const state = buildMenuState();
    const text = JSON.stringify(state);
    if (text === sent) return;
    sent = text;
    menu.publishState(state).catch((error) => console.warn("[CommandListener] menu state was not applied", error));
  }
  publish();
  // Flags, panels and the transport are part of the root state, and no view holds them.
  const stops = [sessionStore.subscribe(publish), subscribeAppViewChanges(publish), onHistoryAvailability(publish)];
  return () => {
    for (const stop of stops) stop();
  };
}
