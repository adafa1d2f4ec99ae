/*
 * Turns the query of its own address into an app link to open, read or copy, and hides the invite
 * when `a` is missing or empty.
 */
import { attempt, byId, tell } from "./page.ts";

const { origin, search } = location;
const invite = `velmura://add${search}`;
const copy = byId<HTMLButtonElement>("copy");

byId<HTMLAnchorElement>("open").href = invite;
byId("link").textContent = invite;
byId("start").textContent = `npm start -- --relay ${origin}`;
copy.onclick = () =>
  attempt([copy], async () => {
    await navigator.clipboard.writeText(invite);
    copy.textContent = "Copied";
  });

if (!new URLSearchParams(search).get("a")) {
  byId("invite").hidden = true;
  tell("This invite is incomplete. Ask for a new one.");
}
