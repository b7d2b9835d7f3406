export { exportFileNotice } from "@corvane/editors/media/export";
