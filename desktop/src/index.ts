export { createDesktop, type DesktopOptions } from "./createDesktop.ts";
export type * from "./desktop.ts";
export type { DialogAnswerer } from "./dialogs.ts";
export { findBrowser } from "./findBrowser.mjs";
export { debugPage, type PageDebugger } from "./page/debugPage.ts";
export { joinModules } from "./page/joinModules.ts";
export type { PageChannel } from "./pageChannel.ts";
