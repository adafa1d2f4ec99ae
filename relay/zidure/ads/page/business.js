/**
 * The page where a business books. It knows a secret that stands for the profile once the owner's phone has signed the code. The
 * secret stays in this tab: a cookie would also go to whatever else runs on this host.
 *
 * @typedef {{ secret: string, code: string, picture: string }} Visit
 * @typedef {{ id: string, words: string, created: number }} Post
 * @typedef {{ id: string, words: string, kind: string, ctx: string, status: string, note: string, from: number, until: number,
 *   ceiling: number }} Booking
 * @typedef {{ handle: string, name: string, verified: boolean, open: boolean, credit: number, floor: number,
 *   topics: { code: string, label: string }[], posts: Post[], bookings: Booking[] }} Account
 */

const place = "velmura-business";
/** How often it looks whether the phone has signed, and later whether a booking was confirmed. */
const soon = 2000;
const later = 5000;

/** @type {Record<string, string>} */
const problems = {
  biz_closed: "Zidure Ads is not open yet.",
  echoes_closed: "Zidure Ads is not open yet.",
  rate_limited: "Slow down — try again in a little while.",
  signed_out: "This browser was signed out.",
  bad_place: "Choose a topic, or type one hashtag.",
  bad_window: "The window has to end after it begins and after now, and can last 90 days.",
  bad_ceiling: "Choose how many devices it may reach: a whole number, from the smallest that is allowed.",
  no_post: "That post is no longer there.",
  no_booking: "That booking isn't running any more.",
  too_many: "You have as many open bookings as there can be.",
};

/** @type {Record<string, string>} */
const states = {
  draft: "Waiting for you to confirm it in Velmura",
  signed: "Waiting to be read",
  live: "Approved",
  refused: "Not approved",
  ended: "Ended",
  stopped: "Stopped",
};

/** @type {Intl.DateTimeFormatOptions} */
const timeForm = { dateStyle: "medium", timeStyle: "short" };

const form = /** @type {HTMLFormElement} */ (element("form"));
/** @type {Account | undefined} */
let account;
/** What is drawn, so that nothing is drawn again under the reader's hands. */
let drawn = "";

/** @param {string} id */
function element(id) {
  const found = document.getElementById(id);
  if (!found) throw new Error(`there is no ${id}`);
  return found;
}

/** @param {string} name */
function field(name) {
  return /** @type {HTMLInputElement | HTMLSelectElement} */ (form.elements.namedItem(name));
}

/** @returns {Visit | undefined} */
function visit() {
  const text = sessionStorage.getItem(place);
  return text ? JSON.parse(text) : undefined;
}

/** @param {string} method @param {string} path @param {object} [body] */
async function ask(method, path, body) {
  const response = await fetch(`/api/business${path}`, {
    method,
    headers: { "content-type": "application/json", "x-velmura-business": visit()?.secret ?? "" },
    ...(body && { body: JSON.stringify(body) }),
  });
  const answer = await response.json();
  if (!response.ok) throw new Error(answer.error);
  return answer;
}

/** @param {string} [text] */
function tell(text) {
  element("problem").textContent = text ?? "";
  element("problem").hidden = !text;
}

/** @param {unknown} error */
function tellFailure(error) {
  const code = error instanceof Error ? error.message : "";
  tell(Object.hasOwn(problems, code) ? problems[code] : "That didn't work. Try again.");
}

/** Looks how things stand, and again after a while. */
async function look() {
  try {
    if (!visit()) sessionStorage.setItem(place, JSON.stringify(await ask("POST", "/code")));
    const answer = await ask("GET", "");
    tell();
    if (answer.waiting) showCode();
    else show(answer);
  } catch (error) {
    const isOut = error instanceof Error && error.message === "signed_out";
    const wasIn = account !== undefined;
    if (isOut) leave();
    if (!isOut || wasIn) tellFailure(error);
  }
  setTimeout(look, account ? later : soon);
}

function leave() {
  sessionStorage.removeItem(place);
  account = undefined;
  drawn = "";
  element("inside").hidden = true;
}

function showCode() {
  const { code = "", picture = "" } = visit() ?? {};
  element("code").textContent = code;
  element("picture").setAttribute("src", `data:image/svg+xml,${encodeURIComponent(picture)}`);
  element("waiting").hidden = false;
}

/** @param {Account} given */
function show(given) {
  account = given;
  element("waiting").hidden = true;
  element("inside").hidden = false;
  if (drawn === JSON.stringify(given)) return;
  drawn = JSON.stringify(given);
  const { bookings, credit, floor, handle, name, open, posts, topics, verified } = given;
  element("who").textContent = `Signed in as ${name || handle} (@${handle}).`;
  element("credit").textContent = `Your credit is good for ${credit} devices.`;
  element("closed").textContent = open
    ? "Ask for the badge of a business in Velmura first. Without it nothing can be confirmed."
    : "Broadcasts are not open yet.";
  element("closed").hidden = open && verified;
  fill(
    "post",
    posts.map(({ created, id, words }) => [id, words || new Date(created).toLocaleString()]),
  );
  fill(
    "topic",
    topics.map(({ code, label }) => [code, label]),
  );
  field("ceiling").setAttribute("min", `${floor}`);
  element("nothing").hidden = posts.length > 0;
  for (const button of form.querySelectorAll("button")) button.disabled = !open || posts.length === 0;
  element("none").hidden = bookings.length > 0;
  element("bookings").replaceChildren(...bookings.map(cardOf));
}

/** @param {string} name @param {[value: string, text: string][]} options */
function fill(name, options) {
  const select = field(name);
  const { value } = select;
  select.replaceChildren(...options.map(([value, text]) => new Option(text.slice(0, 80), value)));
  if (options.some(([one]) => one === value)) select.value = value;
}

/** @param {Booking} booking */
function cardOf({ ceiling, ctx, from, id, kind, note, status, until, words }) {
  const where = kind === "tag" ? `~${ctx}` : (account?.topics.find(({ code }) => code === ctx)?.label ?? ctx);
  const times = [from, until].map((time) => new Date(time * 1000).toLocaleString([], timeForm));
  const card = document.createElement("div");
  card.className = "card";
  // What people wrote is never anything but text.
  for (const line of [
    words,
    `${where} · ${times.join(" – ")} · ${ceiling} devices at most`,
    states[status],
  ]) {
    const paragraph = document.createElement("p");
    paragraph.textContent = line ?? "";
    card.append(paragraph);
  }
  if (status === "refused" && note) card.append(note);
  if (status === "live") {
    const button = document.createElement("button");
    button.type = "button";
    button.textContent = "End it now";
    button.addEventListener("click", () => {
      if (confirm("End this Broadcast for good?"))
        act(button, () => ask("POST", `/bookings/${encodeURIComponent(id)}/end`));
    });
    card.append(button);
  }
  return card;
}

/** @param {HTMLButtonElement} button @param {() => Promise<Account>} work */
async function act(button, work) {
  button.disabled = true;
  element("booked").hidden = true;
  try {
    const answer = await work();
    tell();
    show(answer);
  } catch (error) {
    tellFailure(error);
  }
  button.disabled = false;
}

/** The time in a field is that of this computer. @param {string} name */
function seconds(name) {
  return Math.floor(new Date(field(name).value).getTime() / 1000);
}

/** @param {number} time */
function asTyped(time) {
  return new Date(time - new Date(time).getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}

field("kind").addEventListener("change", () => {
  const isTag = field("kind").value === "tag";
  element("tag").hidden = !isTag;
  element("topic").hidden = isTag;
});

form.addEventListener("submit", (event) => {
  event.preventDefault();
  const kind = field("kind").value;
  const booking = {
    ...{ post: field("post").value, kind, ctx: field(kind).value },
    ...{ from: seconds("from"), until: seconds("until"), ceiling: Number(field("ceiling").value) },
  };
  const [button] = form.querySelectorAll("button");
  const book = async () => {
    const answer = await ask("POST", "/bookings", booking);
    element("booked").hidden = false;
    return answer;
  };
  if (button) act(button, book);
});

element("leave").addEventListener("click", async () => {
  await ask("DELETE", "").catch(() => {});
  leave();
});

field("from").value = asTyped(Date.now());
field("until").value = asTyped(Date.now() + 7 * 86_400_000);
field("ceiling").value = "1000";
look();
