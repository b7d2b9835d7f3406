export interface ApiErrorPayload {
  /** The body, as far as it is an object or a list. */
  payload?: object;
  /** What it says in words. */
  payloadMessage?: string;
  code?: string;
}

/** What a failed request's body tells. The JSON in it may stand between other text. */
export function parseApiErrorPayload(body: string): ApiErrorPayload {
  const candidate = jsonIn(body.trim());
  if (!candidate) return {};
  try {
    const payload: unknown = JSON.parse(candidate);
    if (typeof payload !== "object" || payload === null) return {};
    const { error, message, code } = payload as Record<string, unknown>;
    const payloadMessage = [error, message].find((text) => typeof text === "string");
    return {
      payload,
      ...(payloadMessage !== undefined && { payloadMessage }),
      ...(typeof code === "string" && { code }),
    };
  } catch (error) {
    console.debug("[AgentApiService] An error's body could not be read:", error);
    return {};
  }
}

/** From the first brace to the last, unless the whole text is JSON. */
const jsonIn = (text: string): string | undefined => (/^[{[]/.test(text) ? text : /\{.*\}/s.exec(text)?.[0]);
