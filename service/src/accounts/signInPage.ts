import type { ServerResponse } from "node:http";
import { newSecret } from "./secrets.ts";

/**
 * Where the user allows a studio to sign in. The one-time key stands in the address's fragment, which no browser sends
 * along; the page takes it out of the history at once. The page sets no cookie: those would go to every server here.
 */
export function sendSignInPage(response: ServerResponse, handshakeId: string, takesPassword: boolean): void {
  const nonce = newSecret();
  response.writeHead(200, {
    "Content-Type": "text/html; charset=utf-8",
    "Cache-Control": "no-store",
    "Referrer-Policy": "no-referrer",
    "X-Content-Type-Options": "nosniff",
    "Content-Security-Policy": `default-src 'none'; style-src 'nonce-${nonce}'; script-src 'nonce-${nonce}'; connect-src 'self'; form-action 'none'; base-uri 'none'; frame-ancestors 'none'`,
  });
  response.end(pageText(nonce, JSON.stringify({ handshakeId, takesPassword })));
}

const pageText = (nonce: string, facts: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Sign in to Corvane Studio</title>
<style nonce="${nonce}">
  :root { color-scheme: light dark; --ink: light-dark(#2a2a2a, #e6e6e3); --ground: light-dark(#f4f2ee, #191817); }
  body { margin: 0 auto; padding: 29vh 16px 0; max-width: 400px; text-align: center; background: var(--ground);
    color: var(--ink); font: 13px/20px "Helvetica Neue", Helvetica, Arial, sans-serif; }
  h1 { font-size: 20px; line-height: 28px; font-weight: 600; margin: 0 0 8px; }
  form { display: grid; gap: 12px; justify-content: center; margin: 24px 0 0; }
  button, input { box-sizing: border-box; width: 240px; height: 28px; border-radius: 6px; font: inherit; padding: 0 12px; }
  button { border: 0; background: var(--ink); color: var(--ground); }
  button:disabled { opacity: 0.5; }
  input { border: 1px solid; background: none; color: inherit; }
  :focus-visible { outline: 2px solid; outline-offset: 2px; }
</style>
<h1>Corvane Studio wants to sign in</h1>
<p id="text" role="status">Allow it if you have just begun the sign-in on this computer.</p>
<form id="form">
  <input id="password" type="password" aria-label="Password" placeholder="Password" autocomplete="off" required hidden disabled>
  <button id="allow">Allow this computer</button>
</form>
<script nonce="${nonce}">
  const { handshakeId, takesPassword } = ${facts};
  const [text, form, password, allow] = ["text", "form", "password", "allow"].map((id) => document.getElementById(id));
  const key = new URLSearchParams(location.hash.slice(1)).get("key");
  history.replaceState(null, "", location.pathname);
  const asksPassword = !key && takesPassword;
  password.hidden = password.disabled = !asksPassword;
  if (!key && !takesPassword) end("This page opens by itself when you sign in from the studio. Please begin there.");
  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    allow.disabled = true;
    try {
      const answer = await fetch("/desktop-login/" + handshakeId, {
        method: "POST",
        headers: { "Content-Type": "application/json" },
        body: JSON.stringify(asksPassword ? { password: password.value } : { key }),
      });
      if (answer.ok) {
        document.querySelector("h1").textContent = "Corvane Studio is signed in";
        return end("You are signed in. You can close this page and go back to the studio.");
      }
      text.textContent = (await answer.json()).error;
    } catch {
      text.textContent = "The service can't be reached. Is the studio still running?";
    }
    allow.disabled = false;
  });
  function end(message) {
    text.textContent = message;
    form.remove();
  }
</script>
`;
