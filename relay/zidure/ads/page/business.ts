/*
 * Drives the page in the browser on which a business books and ends its broadcasts. A loop asks
 * again and again how things stand and draws either the code that still has to be signed or the
 * account. Booking and ending answer with a fresh account, which goes through the same drawing
 * function as the loop's answers. The text of the last drawn account is kept, both to skip
 * needless redrawing and to know whether somebody was signed in when the session ends.
 */
import { day, minute } from "#core/durations.ts";
import { attempt, byId, made, onSubmit, tell, timeOf } from "../../../pages/page.ts";
import { PageError } from "../../../pages/page-service.ts";
import { type Account, type Booking, book, end, look, signOut, type Visit } from "./account.ts";

/** How often it looks whether the phone has signed, and later whether a booking was confirmed. */
const soon = 1500;
const later = 5000;
const week = 7 * day;

const states: ReadonlyMap<string, string> = new Map([
  ["draft", "Waiting for you to confirm it in Velmura"],
  ["signed", "Waiting to be read"],
  ["live", "Approved"],
  ["refused", "Not approved"],
  ["ended", "Ended"],
  ["stopped", "Stopped"],
]);

const form = byId<HTMLFormElement>("book");
/** What is drawn, so that nothing is drawn again under the reader's hands. */
let drawn = "";
/** The phone has signed the page out, which it says until it is let in again. */
let isOut = false;

field("from").value = asTyped(Date.now());
field("until").value = asTyped(Date.now() + week);
field("ceiling").value = "1000";
field("kind").onchange = () => {
  const isTag = field("kind").value === "tag";
  byId("tag").hidden = !isTag;
  byId("topic").hidden = isTag;
};

onSubmit(form, async (fields) => {
  byId("booked").hidden = true;
  // The chosen kind is also the name of the field that holds its value: "tag" reads the field
  // "tag", "topic" the field "topic".
  const text = (name: string) => String(fields.get(name) ?? "");
  // The times in the fields are those of this computer.
  const seconds = (name: string) => Math.floor(new Date(text(name)).getTime() / 1000);
  show(
    await book({
      post: text("post"),
      kind: text("kind"),
      ctx: text(text("kind")),
      from: seconds("from"),
      until: seconds("until"),
      ceiling: Number(text("ceiling")),
    }),
  );
  // Reached only when the booking went through, and after drawing, which may hide this notice.
  byId("booked").hidden = false;
});

const leave = byId<HTMLButtonElement>("sign-out");
leave.onclick = () =>
  attempt([leave], async () => {
    // This has to succeed first, since it also drops the kept secret. After the reload the page
    // then asks for a new code.
    await signOut();
    location.reload();
  });

void follow();

async function follow(): Promise<void> {
  let wait = soon;
  try {
    const found = await look();
    if ("secret" in found) showCode(found);
    else {
      show(found);
      isOut = false;
      wait = later;
    }
    // While a code is shown after a sign-out, the message about it has to stay.
    if (!isOut) tell();
  } catch (error) {
    const hasEnded = error instanceof PageError && error.code === "signed_out";
    // Has to come before the inside is hidden, because that empties the text tested here.
    isOut ||= hasEnded && drawn !== "";
    // A code that nobody has used makes way for the next one without a word.
    if (!hasEnded || drawn) tell(error instanceof Error ? error.message : String(error));
    if (hasEnded) showInside(false);
  }
  // Set only once the answer has been dealt with, so two rounds of this loop never overlap. After
  // a failure the short wait applies.
  setTimeout(follow, wait);
}

function showInside(isIn: boolean): void {
  for (const id of ["inside", "sign-out"]) byId(id).hidden = !isIn;
  if (isIn) byId("waiting").hidden = true;
  else {
    // Otherwise the same account, signed in again, would count as drawn already.
    drawn = "";
    byId("who").textContent = "";
  }
}

function showCode({ code, picture }: Visit): void {
  byId("waiting").hidden = false;
  if (byId("code").textContent === code) return;
  byId("code").textContent = code;
  byId<HTMLImageElement>("picture").src = `data:image/svg+xml,${encodeURIComponent(picture)}`;
}

function show(account: Account): void {
  showInside(true);
  if (drawn === JSON.stringify(account)) return;
  drawn = JSON.stringify(account);
  const { bookings, credit, floor, handle, name, posts, topics } = account;
  byId("who").textContent = `Signed in as ${name || handle} (@${handle})`;
  byId("credit").textContent = `Your credit is good for ${credit} devices.`;
  const problem = problemOf(account);
  byId("closed").textContent = problem ?? "";
  byId("closed").hidden = problem === undefined;
  fill(
    "post",
    posts.map(({ created, id, words }) => [id, words || timeOf(created)]),
  );
  fill(
    "topic",
    topics.map(({ code, label }) => [code, label]),
  );
  field("ceiling").setAttribute("min", `${floor}`);
  // Also true for an empty list. The notice goes once no draft is left to confirm.
  if (bookings.every(({ status }) => status !== "draft")) byId("booked").hidden = true;
  byId("none").hidden = bookings.length > 0;
  byId("bookings").replaceChildren(...bookings.map((booking) => rowOf(booking, account)));
}

/** What has to be done before anything can run. */
function problemOf({ open, posts, verified }: Account): string | undefined {
  if (!open) return "Broadcasts are not open yet.";
  if (!verified) return "First have this profile verified as a business, in Velmura.";
  return posts.length === 0 ? "First post something in Velmura. Then it can be booked here." : undefined;
}

/**
 * Replacing the options loses the selection, so the earlier value is put back if it is still
 * offered.
 */
function fill(name: string, options: readonly (readonly [value: string, text: string])[]): void {
  const select = field(name);
  const { value } = select;
  select.replaceChildren(...options.map(([value, text]) => new Option(text.slice(0, 80), value)));
  if (options.some(([one]) => one === value)) select.value = value;
}

function rowOf(booking: Booking, { topics }: Account): HTMLElement {
  const { ceiling, ctx, from, kind, note, status, until, words } = booking;
  const where = kind === "tag" ? `~${ctx}` : (topics.find(({ code }) => code === ctx)?.label ?? ctx);
  const times = `${timeOf(from * 1000)} – ${timeOf(until * 1000)}`;
  // A refused booking with a note reads "Not approved: " and the note. Otherwise the second part
  // is false or empty and is filtered out.
  const state = [states.get(status), status === "refused" && note].filter(Boolean).join(": ");
  const facts = [state, `${where} · ${times} · at most ${ceiling} devices`];
  const text = made("span", {}, words, ...facts.map((fact) => made("small", {}, fact)));
  if (status !== "live") return made("li", {}, text);
  const button = made("button", { ariaLabel: `End ${words}` }, "End") as HTMLButtonElement;
  button.onclick = () => {
    if (confirm("End this Broadcast for good?")) void attempt([button], async () => show(await end(booking)));
  };
  return made("li", {}, text, button);
}

function asTyped(time: number): string {
  // The offset is UTC minus local time in minutes. Two hours ahead of UTC it is -120, so two hours
  // are added and the ISO text shows the local clock. Sixteen characters keep it down to the
  // minute.
  return new Date(time - new Date(time).getTimezoneOffset() * minute).toISOString().slice(0, 16);
}

function field(name: string): HTMLInputElement | HTMLSelectElement {
  return form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement;
}
