import { Link } from "../bridge/link.ts";
import { type Admission, bridgeProtocol, pack, takenOver, unpack } from "../bridge/wire.ts";
import { PagePlatform } from "./page-platform.ts";

/** Why a page has no application: it never had a ticket, another window has it, or the host isn't there. */
export type Apart = "stranger" | "elsewhere" | "alone";

export interface Connection {
  platform: PagePlatform;
  build: Admission["build"];
  /** Settles when the connection has ended. */
  ended: Promise<Apart>;
}

/** Comes in with the ticket of the address, or with what an earlier load of this tab was given. */
export async function arrive(insists: boolean): Promise<Connection | Apart> {
  const ticket = location.hash.slice(1);
  if (ticket) {
    history.replaceState(null, "", "/");
    const entry = await post("/enter", { ticket });
    if (!entry) return "alone";
    if (entry.ok) sessionStorage.setItem("secret", (await entry.json()).secret);
  }
  const secret = sessionStorage.getItem("secret");
  if (!secret) return "stranger";
  const answer = await post("/lease", { tab: thisTab(), ...(insists && { insists: "yes" }) }, secret);
  if (!answer) return "alone";
  if (answer.status === 409) return "elsewhere";
  if (answer.status === 401) return "stranger";
  if (!answer.ok) throw new Error((await answer.json()).message);
  return connect(await answer.json());
}

function connect(admission: Admission): Promise<Connection | Apart> {
  const socket = new WebSocket(`ws://${location.host}/bridge`, [bridgeProtocol, admission.key]);
  socket.binaryType = "arraybuffer";
  return new Promise((resolve) => {
    socket.onopen = () => {
      const link = new Link(
        (frame) => socket.send(pack(frame)),
        (error) => platform.log("error", "bridge", { err: String(error) }),
      );
      const platform = new PagePlatform(link, admission);
      socket.onmessage = ({ data }) => link.receive(unpack(new Uint8Array(data)));
      const ended = new Promise<Apart>((settle) => {
        socket.onclose = ({ code }) => {
          link.end();
          platform.stop();
          settle(code === takenOver ? "elsewhere" : "alone");
        };
      });
      resolve({ platform, build: admission.build, ended });
    };
    socket.onclose = () => resolve("alone");
  });
}

/** Tries once a second, and never twice at a time. Gives what ends it. */
export function tryAgain(enter: () => Promise<void>): () => void {
  let timer = setTimeout(attempt, 1000);
  let ended = false;
  async function attempt(): Promise<void> {
    await enter();
    if (!ended) timer = setTimeout(attempt, 1000);
  }
  return () => {
    ended = true;
    clearTimeout(timer);
  };
}

/** Nothing when the host can't be reached. */
function post(path: string, body: Record<string, string>, secret?: string): Promise<Response | undefined> {
  const headers = secret ? { authorization: `Bearer ${secret}` } : undefined;
  return fetch(path, { method: "POST", body: JSON.stringify(body), ...(headers && { headers }) }).catch(
    () => undefined,
  );
}

/** The same for as long as the tab lives, so that loading it again takes up where it was. */
function thisTab(): string {
  const known = sessionStorage.getItem("tab") ?? crypto.randomUUID();
  sessionStorage.setItem("tab", known);
  return known;
}
