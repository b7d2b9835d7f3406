export { createDesktop, type DesktopOptions } from "./createDesktop.ts";
export type {
  ConsoleLevel,
  CredentialStorage,
  Desktop,
  DesktopApp,
  DesktopDialogs,
  DesktopPage,
  DesktopWindow,
  Display,
  Emitter,
  FileFilter,
  FirstPage,
  MenuItem,
  MenuRole,
  MessageBox,
  PageEvents,
  PageProfile,
  PageRequest,
  PageRequests,
  PageSchemes,
  PermissionQuestion,
  Preventable,
  Rectangle,
  WindowOptions,
} from "./desktop.ts";
export type { DialogAnswerer } from "./dialogs.ts";
export { findBrowser } from "./findBrowser.mjs";
export { debugPage, type PageDebugger } from "./page/debugPage.ts";
export { joinModules } from "./page/joinModules.ts";
export type { PageChannel } from "./pageChannel.ts";
