// Without the worker's own script: it begins its task as soon as it is loaded.
export * from "./midiSummary.ts";
export * from "./midiWorkerMessages.ts";
export * from "./registerChatAttachmentIpc.ts";
