/** Null when the work fails, or takes too long. */
export async function withinTimeout<Answer>(work: Promise<Answer>, milliseconds: number): Promise<Answer | null> {
  const { promise: timeout, resolve } = Promise.withResolvers<null>();
  const timer = setTimeout(resolve, milliseconds, null);
  try {
    return await Promise.race([work, timeout]);
  } catch {
    return null;
  } finally {
    clearTimeout(timer);
  }
}
