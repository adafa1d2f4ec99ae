import { minute } from "#core/durations.ts";
import { BridgeEnd } from "../bridge/bridge-end.ts";
import type { Hold } from "../bridge/surface.ts";
import {
  type Admission,
  bridgeProtocol,
  calledBack,
  type Insistence,
  packForHost,
  proofOf,
  takenOver,
  unpack,
} from "../bridge/wire.ts";
import { logError } from "../log-error.ts";
import type { Platform, Remote, Task } from "../platform.ts";
import { followFaults } from "./faults.ts";
import { pagePlatform } from "./page-platform.ts";
import { refuseStrayFiles } from "./stray-files.ts";
import { followTouches } from "./touches.ts";

/**
 * Why a page has no application: it never had a ticket, another window has it, with which something may be lost, or the host isn't
 * there.
 */
export type Apart = "stranger" | "elsewhere" | "elsewhere-unkept" | "alone";

export interface Connection {
  platform: Platform;
  build: Admission["build"];
  /** Settles when the connection has ended. "rested": this window let go of the account, and should come in again. */
  ended: Promise<Apart | "rested">;
  /** Whether nobody has used the window for a while. */
  isLeftAlone(): boolean;
  /** Somebody does use it now. */
  noteUse(): void;
  /** Whether something would be lost with this window, for another one that wants to take over. */
  noteUnkept(holds: boolean): void;
  /**
   * Lets the host have the account until it has done this task, or until somebody uses the window. The application that had it is
   * `over` first, and answers no notice any more.
   */
  rest(task: Task, over: Promise<void>): Promise<void>;
}

/** Whoever reads what a window says, or has begun to type a PIN, is done or goes on within so many milliseconds. */
const longestPause = 5 * minute;

/** Comes in with the ticket of the address, or with what an earlier load of this tab was given. */
export async function arrive(insists?: Insistence): Promise<Connection | Apart> {
  const ticket = location.hash.slice(1);
  if (ticket) {
    history.replaceState(null, "", location.pathname + location.search);
    await trade(ticket);
  }
  const secret = sessionStorage.getItem("secret");
  const why = secret ? await whyApart(secret) : undefined;
  if (why) return why;
  let answer = await ask(insists);
  // After a new start of the host, the secret of the last one is good for a ticket.
  if (answer?.status === 401 && (await trade(sessionStorage.getItem("secret") ?? "")))
    answer = await ask(insists);
  if (!answer) return "alone";
  if (answer.status === 409) return (await answer.json()).holdsUnkept ? "elsewhere-unkept" : "elsewhere";
  if (answer.status === 401) return "stranger";
  if (!answer.ok) throw new Error((await answer.json()).message);
  return connect(await answer.json());
}

/**
 * Why this window doesn't find the host that it knows, if so. While that one is away, any program on the computer can answer in its
 * place, and would be told the secret.
 */
async function whyApart(secret: string): Promise<Apart | undefined> {
  const challenge = crypto.randomUUID();
  const answer = await post("/prove", { challenge });
  const { proofs } = answer?.ok ? await answer.json().catch(() => ({})) : {};
  if (!proofs) return "alone";
  return proofs.includes(await proofOf(secret, challenge)) ? undefined : "stranger";
}

async function trade(ticket: string): Promise<boolean> {
  const answer = await post("/enter", { ticket });
  if (answer?.ok) sessionStorage.setItem("secret", (await answer.json()).secret);
  return answer?.ok ?? false;
}

function ask(insists: Insistence | undefined): Promise<Response | undefined> {
  return post("/lease", insists ? { insists } : {}, sessionStorage.getItem("secret") ?? "");
}

function connect(admission: Admission): Promise<Connection | Apart> {
  const socket = new WebSocket(`ws://${location.host}/bridge`, [bridgeProtocol, admission.key]);
  socket.binaryType = "arraybuffer";
  return new Promise((resolve) => {
    socket.onopen = () => {
      const bridge = new BridgeEnd(
        (frame) => socket.send(packForHost(frame)),
        (error) => logError(platform.log, "bridge", error),
      );
      const platform = pagePlatform(bridge, admission);
      socket.onmessage = ({ data }) => {
        try {
          bridge.receive(unpack(new Uint8Array(data)));
        } catch (error) {
          logError(platform.log, "bridge", error);
          socket.close();
        }
      };
      const over = new AbortController();
      followFaults(platform.log, over.signal);
      refuseStrayFiles(over.signal);
      const touches = followTouches(over.signal);
      const end = (comesBack = false) => {
        over.abort();
        bridge.end();
        platform.stop(comesBack);
      };
      const hold = bridge.remote<Remote<Hold>>("hold");
      let unkept = false;
      const noteUnkept = (holds: boolean) => {
        if (holds === unkept) return;
        unkept = holds;
        // This fails only with the connection.
        hold.noteUnkept(holds).catch(() => {});
      };
      const isLeftAlone = () => touches.quietFor() > longestPause;
      let rest: Connection["rest"] = async () => {};
      const ended = new Promise<Apart | "rested">((settle) => {
        socket.onclose = ({ code }) => {
          end(code === calledBack);
          settle(code === takenOver ? "elsewhere" : code === calledBack ? "rested" : "alone");
        };
        const letGo = (task: Task) => {
          // Resting ends the connection, so there is no answer to wait for.
          hold.rest(task).catch(() => {});
          const touched = isLeftAlone() ? touches.next() : Promise.resolve();
          void touched.then(() => {
            socket.onclose = null;
            socket.close();
            end(true);
            settle("rested");
          });
        };
        rest = async (task, over) => {
          platform.rest();
          // Whatever fails there, the window has to come back.
          await over.finally(() => letGo(task));
        };
      });
      const { build } = admission;
      resolve({ platform, build, ended, isLeftAlone, noteUnkept, noteUse: touches.note, rest });
    };
    socket.onclose = () => resolve("alone");
  });
}

/** Tries once a second, and never twice at a time. Returns a function that stops it. */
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
