export { currentChatSource } from "./collectSupportSnapshot.ts";
export * from "./SupportReportDialog.tsx";
