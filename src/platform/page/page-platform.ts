import type { EventLog } from "../../storage/event-log.ts";
import type { MessageStore } from "../../storage/message-store.ts";
import type { Link } from "../bridge/link.ts";
import { type MessageStores, surface } from "../bridge/surface.ts";
import type { Admission } from "../bridge/wire.ts";
import { type Clock, MachineClock } from "../clock.ts";
import { logError } from "../log-error.ts";
import type {
  Abilities,
  Device,
  Files,
  Http,
  Jobs,
  Net,
  Platform,
  Remote,
  Secrets,
  Tasks,
} from "../platform.ts";
import { pageDesk, pageNotices } from "./desk.ts";
import { pageFiles } from "./files.ts";
import { pageFront } from "./front.ts";
import { pagePictures } from "./pictures.ts";
import { workerTicks } from "./ticks.ts";

/** The machine as a page has it: what a browser does well, and the host's answers for the rest. */
export class PagePlatform implements Platform {
  readonly can: Abilities = {
    notify: "Notification" in window,
    clipboard: true,
    share: "share" in navigator,
  };
  readonly device: Device;
  readonly clock: Clock;
  readonly files: Files;
  readonly secrets: Secrets;
  readonly http: Http;
  readonly net: Net;
  readonly jobs: Jobs;
  readonly tasks: Tasks;
  readonly eventLog: Remote<EventLog>;
  readonly notices = pageNotices();
  readonly desk = pageDesk;
  readonly pictures = pagePictures;
  readonly front = pageFront;
  #stores: Remote<MessageStores>;
  #ticks = workerTicks();

  constructor(link: Link, { key, facts }: Admission) {
    this.device = {
      ...facts.device,
      get language() {
        return navigator.language;
      },
    };
    this.clock = new MachineClock(this.#ticks.ticks, (error) => logError(this.log, "timer", error));
    this.files = pageFiles(link.remote("files", facts.files), key);
    this.secrets = link.remote("secrets");
    this.http = link.remote("http");
    this.net = link.remote("net");
    this.jobs = link.remote("jobs");
    this.tasks = link.remote("tasks");
    this.#stores = link.remote("messageStores");
    this.eventLog = link.remote("eventLog");
  }

  messageStore(slot: string): Remote<MessageStore> {
    const opened = this.#stores.of(slot);
    // Whoever asks something of the store is told.
    opened.catch(() => {});
    const operations = Object.keys(surface.messageStore).map((name) => [
      name,
      async (...args: unknown[]) => {
        const store = (await opened) as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>;
        return store[name]?.(...args);
      },
    ]);
    return Object.fromEntries(operations);
  }

  readonly log: Platform["log"] = (category, event, fields) => {
    // When the host is gone there is nobody left to write it down.
    this.eventLog.log(category, event, fields).catch(() => {});
  };

  stop(): void {
    this.#ticks.stop();
  }
}
