import type { ApplicationMenuState } from "@corvane/agent";
import type { Desktop } from "@corvane/desktop";
import { MENU_ITEMS } from "./menuItems.ts";
import { buildApplicationMenuTemplate, type MenuHandlers, type MenuOptions } from "./menuTemplate.ts";

type ApplicationMenuOptions = Pick<MenuOptions, "siteUrl"> & Partial<MenuOptions>;

/** Nothing before the menu is installed; the page may say sooner how its commands stand. */
let build: (() => void) | undefined;
let currentState: ApplicationMenuState = {};

export function installApplicationMenu(
  { app, menu }: Pick<Desktop, "app" | "menu">,
  handlers: MenuHandlers,
  { platform = process.platform, packaged = true, siteUrl }: ApplicationMenuOptions,
): void {
  menu.setAboutPanel({ name: "Corvane Studio", version: app.version, build: app.version });
  build = () => menu.set(buildApplicationMenuTemplate({ platform, packaged, siteUrl }, handlers, () => currentState));
  build();
}

/** Redraws the menu when something in it has changed. */
export function applyApplicationMenuState(published: ApplicationMenuState): void {
  const state = knownMenuState(published);
  if (JSON.stringify(state) === JSON.stringify(currentState)) return;
  currentState = state;
  build?.();
}

/** The commands whose state makes a difference. */
const publishedIds = new Set(MENU_ITEMS.filter(({ stateful, native }) => stateful || !native).map(({ id }) => id));

const knownMenuState = (published: ApplicationMenuState): ApplicationMenuState =>
  Object.fromEntries(Object.entries(published).filter(([id]) => publishedIds.has(id)));
