import type { NodePlatform } from "#platform/node/node-platform.ts";
import type { Platform } from "#platform/platform.ts";
import { OwnClock, type TestClock } from "./clock.ts";

/**
 * One run of a phone, from its start to its end. Phones share the test's process, so a killed one can only be cut off:
 * its timers never fire, and no call to the machine ever answers.
 */
export class Life {
  readonly clock: OwnClock;
  #ended = false;

  constructor(
    private readonly shared: TestClock,
    clockLead: () => number,
  ) {
    this.clock = new OwnClock(shared, clockLead, () => this.#ended);
  }

  end(): void {
    this.#ended = true;
  }

  /** The machine as the phone's program gets it. The clock can't see our own threads, so it watches the calls to them. */
  platformOn(machine: NodePlatform): Platform {
    const { can, device, notices, desk, pictures, videos, microphone, front, deepLinks, eventLog } = machine;
    return {
      can,
      device,
      notices,
      desk,
      pictures,
      videos,
      microphone,
      front,
      deepLinks,
      eventLog,
      cameras: machine.cameras,
      facePhotos: machine.facePhotos,
      speaker: machine.speaker,
      locator: machine.locator,
      rtc: machine.rtc,
      seals: machine.seals,
      vault: machine.vault,
      passkeys: machine.passkeys,
      biometrics: machine.biometrics,
      clock: this.clock,
      display: machine.display,
      log: (...event) => void (this.#ended || machine.log(...event)),
      files: this.#untilEnd(machine.files),
      exports: this.#untilEnd(this.shared.watch(machine.exports)),
      backupFolders: this.#untilEnd(machine.backupFolders),
      streams: this.#untilEnd(machine.streams),
      secrets: this.#untilEnd(machine.secrets),
      http: this.#untilEnd(machine.http),
      net: this.#untilEnd(machine.net),
      servers: this.#untilEnd(machine.servers),
      tasks: this.#untilEnd(machine.tasks),
      power: this.#untilEnd(this.shared.watch(machine.power)),
      contacts: this.#untilEnd(this.shared.watch(machine.contacts)),
      doNotDisturb: this.#untilEnd(this.shared.watch(machine.doNotDisturb)),
      background: this.#untilEnd(machine.background),
      handedFiles: machine.handedFiles,
      installer: this.#untilEnd(machine.installer),
      jobs: this.#untilEnd(this.shared.watch(machine.jobs)),
      archives: this.#untilEnd(this.shared.watch(machine.archives)),
      messageStore: (...which) => this.#untilEnd(this.shared.watch(machine.messageStore(...which))),
      rowFile: (...which) => this.#untilEnd(this.shared.watch(machine.rowFile(...which))),
    };
  }

  #untilEnd<T extends object>(part: T): T {
    const never = () => new Promise<never>(() => {});
    return new Proxy(part, {
      get: (target, name) => {
        const member: unknown = Reflect.get(target, name);
        if (typeof member !== "function") return member;
        return (...args: unknown[]) => {
          if (this.#ended) return never();
          const result: unknown = member.apply(target, args);
          return result instanceof Promise ? result.finally(() => this.#ended && never()) : result;
        };
      },
    });
  }
}
