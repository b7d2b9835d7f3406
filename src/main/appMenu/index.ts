export * from "./applicationMenu.ts";
export * from "./menuItems.ts";
export * from "./menuTemplate.ts";
export * from "./menuWindow.ts";
export * from "./registerAppMenuIpc.ts";
