// The arrangement imports it from here.
export { useLatest } from "@corvane/page/ui";
