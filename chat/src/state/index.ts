export * from "./chatActivitySlice.ts";
export * from "./chatAttachmentsClient.ts";
export * from "./chatCommands.ts";
export * from "./chatSlice.ts";
export * from "./composerAttachmentsSlice.ts";
export * from "./composerDecisions.ts";
export type * from "./composerDrafts.ts";
export * from "./localChatClient.ts";
export * from "./queuedFollowUp.ts";
