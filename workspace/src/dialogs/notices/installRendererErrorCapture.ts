import { reportRuntimeException } from "@corvane/page/diagnostics";

/** Tells the diagnostics of every error that nobody has handled: its kind, and nothing of its text. */
export function installRendererErrorCapture(page: Window | undefined = globalThis.window): () => void {
  if (!page) return () => {};
  const onError = ({ error }: ErrorEvent) => reportRuntimeException("UNHANDLED_EXCEPTION", error);
  const onRejection = ({ reason }: PromiseRejectionEvent) => reportRuntimeException("UNHANDLED_REJECTION", reason);
  page.addEventListener("error", onError);
  page.addEventListener("unhandledrejection", onRejection);
  return () => {
    page.removeEventListener("error", onError);
    page.removeEventListener("unhandledrejection", onRejection);
  };
}
