/** Of the id of a user or a project, as preferences keep it. */
export const MAX_COLLAPSED_PROJECT_ID_LENGTH = 256;

/** The id without the blanks around it, or nothing when it can be no id. */
export function sanitizePreferenceId(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const id = value.trim();
  const isId = id !== "" && id.length <= MAX_COLLAPSED_PROJECT_ID_LENGTH && !/[\u0000-\u001f\u007f]/.test(id);
  return isId ? id : undefined;
}
