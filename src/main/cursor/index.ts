export * from "./elementCenter.ts";
export * from "./registerCursorIpc.ts";
export * from "./thirdPartyNotices.ts";
