import { APICallError, type LanguageModelMiddleware } from "ai";

type Options = Parameters<NonNullable<LanguageModelMiddleware["transformParams"]>>[0]["params"];

const FOR_VERIFIED = /must be verified.{0,40}reasoning summar/i;

/** What OpenAI does with a question depends on the account, unless it is told. */
export const ANY_OPENAI_ACCOUNT: LanguageModelMiddleware = {
  specificationVersion: "v4",
  // Otherwise it is reminded of what it has just said by ids, which it doesn't know when the reply broke off.
  transformParams: async ({ params }) => withOptions(params, { store: false }),
  async wrapStream({ doStream, model, params }) {
    try {
      return await doStream();
    } catch (error) {
      // Only who has been verified may read what a model thinks. It answers everyone.
      if (!APICallError.isInstance(error) || !FOR_VERIFIED.test(error.message)) throw error;
      return model.doStream(withOptions(params, { reasoningSummary: null }));
    }
  },
};

const withOptions = (params: Options, options: Record<string, boolean | null>): Options => ({
  ...params,
  providerOptions: { ...params.providerOptions, openai: { ...params.providerOptions?.openai, ...options } },
});
