export * from "./registerWhatsNewIpc.ts";
export * from "./siteAddress.ts";
export * from "./whatsNewContent.ts";
export * from "./whatsNewDocuments.ts";
