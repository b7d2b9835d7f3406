export * from "./SupportReportDialog.tsx";
