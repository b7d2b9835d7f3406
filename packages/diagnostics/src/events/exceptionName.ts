const EXCEPTION_NAME = /^[A-Za-z][A-Za-z0-9]{0,63}$/;

export function isExceptionName(name: unknown): name is string {
  return typeof name === "string" && EXCEPTION_NAME.test(name);
}

/** An error's name is free text as soon as somebody sets it, and diagnostic events carry none. */
export function sanitizeExceptionName(name: unknown): string {
  return isExceptionName(name) ? name : "Error";
}
