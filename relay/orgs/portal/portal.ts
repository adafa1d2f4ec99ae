/*
 * Shows an admin who is in the organisation and which rules hold, and sends invitations and
 * proposals. It waits at the top for the session to begin, showing the code meanwhile, and only
 * then opens the page. After that refresh brings in what is new, both on a timer and after a
 * button has been used. A session that has ended leads back to the start by a reload.
 */
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { attempt, byId, made, onSubmit, tell } from "../../pages/page.ts";
import { PageError } from "../../pages/page-service.ts";
import { RulesForm } from "./rules-form.ts";
import { type Person, Session } from "./session.ts";

/**
 * In milliseconds, so ten seconds.
 */
const refreshEvery = 10_000;

await loadSodium();
const session = await Session.begin(
  (code) => {
    byId("portal-code").textContent = code;
  },
  (error) => tell(error instanceof Error ? error.message : ""),
);
const rulesForm = new RulesForm(session, refresh);
/**
 * The people last drawn, as JSON, so that list can tell whether anything has changed.
 */
let listed = "";
open();

function open(): void {
  const { name, until } = session.org;
  const time = new Date(until).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" });
  byId("name").textContent = name;
  byId("until").textContent = `Signed in until ${time}`;
  byId("waiting").hidden = true;
  for (const id of ["inside", "sign-out"]) byId(id).hidden = false;

  const signOut = byId<HTMLButtonElement>("sign-out");
  signOut.onclick = () =>
    attempt([signOut], async () => {
      await session.end();
      location.reload();
    });
  onSubmit(byId<HTMLFormElement>("invite"), invite);
  byId("made-done").onclick = () => showCode();
  // Catches the error itself, since nobody awaits the looks started by the timer. Buttons call
  // refresh directly and leave errors to attempt.
  const look = () => refresh().catch((error) => tell(String(error.message)));
  void look();
  // A hidden page skips its turns and catches up as soon as it is visible again.
  setInterval(() => document.hidden || look(), refreshEvery);
  document.addEventListener("visibilitychange", () => document.hidden || look());
}

async function refresh(): Promise<void> {
  try {
    const { people, proposed, rules } = await session.look();
    list(people);
    byId("proposed").hidden = !proposed;
    rulesForm.show(rules, proposed);
    tell();
  } catch (error) {
    // With the page, the key goes that opens what it shows.
    if (error instanceof PageError && error.code === "signed_out") location.reload();
    throw error;
  }
}

function list(people: readonly Person[]): void {
  // Whoever is about to press a button keeps it.
  const now = JSON.stringify(people);
  if (now === listed) return;
  listed = now;
  const admins = people.filter(({ isAdmin }) => isAdmin).length;
  // With a single admin left, that row gets no button to remove them.
  byId("people").replaceChildren(...people.map((one) => row(one, one.isAdmin && admins === 1)));
}

function row({ handle, isAdmin, joined, leaving, mark, name }: Person, isLastAdmin: boolean): HTMLElement {
  const since = `since ${new Date(joined).toLocaleDateString([], { dateStyle: "medium" })}`;
  // Empty parts drop out, so a plain member whose handle equals their name shows only the date.
  const facts = [isAdmin ? "Admin" : "", handle === name ? "" : handle, since].filter(Boolean).join(" · ");
  const who = made("span", {}, name, made("small", {}, facts));
  if (leaving) return made("li", {}, who, made("small", { className: "asked" }, "Waits for an admin"));
  if (isLastAdmin) return made("li", {}, who);
  const remove = made("button", { className: "danger", ariaLabel: `Ask to remove ${name}` }, "Remove…");
  remove.onclick = () =>
    attempt([remove as HTMLButtonElement], async () => {
      await session.askToRemove(mark);
      await refresh();
      // The refresh may have replaced the button that had the focus, so the focus moves to the
      // list.
      byId("people").focus();
    });
  return made("li", {}, who, remove);
}

async function invite(fields: FormData): Promise<void> {
  const name = String(fields.get("label")).trim();
  // The code is awaited before showCode runs, so a failed invitation leaves the form as it was
  // filled in.
  showCode(name, await session.invite(name, String(fields.get("role"))));
}

/** Or, without one, the form for the next. */
function showCode(name = "", code = ""): void {
  byId("made-for").textContent = name;
  byId("join-code").textContent = code;
  byId("made").hidden = !code;
  const form = byId<HTMLFormElement>("invite");
  form.hidden = !!code;
  form.reset();
  if (code) byId("made-done").focus();
  else form.querySelector("input")?.focus();
}
