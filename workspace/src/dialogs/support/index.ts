export { SUPPORT_REPORT_MODAL_ID, SupportReportHost } from "./SupportReportDialog.tsx";
