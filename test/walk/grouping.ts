/*
 * Lets two devices change the same group without waiting to hear of each other, then checks that
 * everybody agrees on the outcome. `cross` first refills the group, draws a timing and a mishap,
 * lets both act, calms the relay and has each member write. The checks then compare the devices'
 * views of the group, look for people who are back against a decision, and see who got the texts.
 * Group, dice and the counter for names live on from one crossing to the next.
 */
import { type Group, isAdmin, isMember } from "#records/group.ts";
import { hours, minutes, seconds } from "../clock.ts";
import { makeGroup, textsAt } from "../groups.ts";
import { idOf } from "../letters.ts";
import { type Phone, phones } from "../phone.ts";
import { type Device, Dice } from "./world.ts";

/** What somebody has done to the group, and to whom. */
interface Done {
  readonly what: "add" | "remove" | "promote" | "demote" | "rename" | "leave";
  /**
   * An account, except for "rename", where it is the new name.
   */
  readonly about: string;
}

/** Seven devices of six accounts: three admins, of whom Ann has a laptop too, two members, and Flo, who is in no group yet. */
export class Admins {
  readonly #dice: Dice;
  /**
   * Counts up, so that no two renames give the same name.
   */
  #names = 0;

  private constructor(
    seed: number,
    readonly devices: readonly Device[],
    readonly gid: string,
  ) {
    this.#dice = new Dice(seed);
  }

  static async begin(seed: number): Promise<Admins> {
    const [a, b, e] = await phones(3, { registered: true });
    const laptop = await a.another();
    const c = await a.beside();
    const d = await a.beside();
    const f = await a.beside();
    for (const one of [c, d, f]) await one.register();
    await a.app.devices.refreshDevices();
    // The order counts: `#clock` uses the first device, and `#restock` takes the accounts of the
    // third to the sixth, Bob to Di.
    const all = Object.entries({ Ann: a, "Ann's laptop": laptop, Bob: b, Eve: e, Cem: c, Di: d, Flo: f });
    const devices = all.map(([name, phone]) => ({ name, phone, account: idOf(phone), peer: "" }));
    for (const { account, phone } of devices)
      for (const other of devices)
        if (other.account !== account) await phone.app.contacts.addContact("", "", other.account);
    // Flo is left out, so that "add" has somebody to choose.
    const gid = await makeGroup(a, [b, e, c, d]);
    const world = new Admins(seed, devices, gid);
    for (const admin of [b, e]) await a.app.groups.admin.groupPromote(world.#chatAt(a), idOf(admin));
    await a.clock.skip(seconds(20));
    return world;
  }

  /**
   * All waiting goes through the first phone's clock, which therefore has to drive the other
   * phones too.
   */
  get #clock() {
    return (this.devices[0] as Device).phone.clock;
  }

  /**
   * Two people change the group without knowing of each other, over a relay that holds back, doubles and reorders. Gives what is wrong
   * afterwards.
   */
  async cross(): Promise<{ story: string; faults: string[] }> {
    // Has to come before the pair is drawn, which needs two devices inside the group.
    await this.#restock();
    const timing = this.#dice.pick(["at once", "a second apart", "one of them offline"] as const);
    const mishap = this.#dice.pick(["none", "double", "reorder", "hold"] as const) ?? "none";
    const [one, other] = this.#pair();
    const story = [`${timing}, with the relay's mishap "${mishap}"`];
    const done: Done[] = [];
    // A deed that didn't happen leaves no trace, so `done` holds only changes that the acting
    // device was told had worked.
    const act = async (device: Device) => {
      const deed = await this.#actAt(device);
      if (deed) done.push(deed);
      if (deed) story.push(`${device.name}: ${deed.what} ${this.#nameOf(deed.about)}`);
    };
    const { test } = one.phone.relay;
    const releases: (() => Promise<void>)[] = [];
    // May be somebody outside the pair. The mishap strikes the account, so Ann's phone and laptop
    // suffer together.
    const struck = this.#dice.pick(this.devices) as Device;
    if (mishap === "hold") releases.push(test.hold(struck.account));
    else if (mishap !== "none") test[mishap](struck.account, 3);
    // Cut before the first deed, so this device acts on its own view and its change can't get out
    // until the wire is mended.
    if (timing === "one of them offline") one.phone.wire.cut();
    await act(one);
    // Even "at once" runs one deed after the other; what makes them cross is that no time passes
    // in between.
    if (timing !== "at once") await this.#clock.skip(seconds(1));
    await act(other);
    if (timing === "one of them offline") {
      await this.#clock.skip(minutes(2));
      // The one who is online may act twice, so `done` can hold up to three deeds.
      if (this.#dice.below(2) === 0) await act(other);
      if (this.#dice.below(3) === 0) await one.phone.restart();
      await this.#clock.skip(hours(1));
      one.phone.wire.mend();
    }
    // What is held back stays so for another half minute, and arrives after the rest.
    await this.#clock.skip(seconds(30));
    for (const release of releases) await release();
    for (const { account } of this.devices) {
      await test.hold(account)();
      test.close(account);
    }
    // Gives the late changes a minute to arrive, so that each device writes with the group as it
    // finally stands.
    await this.#clock.skip(minutes(1));
    await this.#everybodyWrites("Ahoy");
    await this.#clock.skip(minutes(1));
    const faults = [...this.#disagreements(), ...this.#undone(done), ...(await this.#misdelivered())];
    return { story: story.join("\n"), faults };
  }

  groupAt({ phone }: { phone: Phone }): Group | undefined {
    return phone.app.groups.groupOf(this.gid);
  }

  #chatAt(phone: Phone) {
    const chat = phone.app.groups.groupConvo(this.gid);
    if (!chat) throw new Error("no such chat");
    return chat;
  }

  /**
   * Asks the device itself, so it tells what that device believes, not what the others do.
   */
  #isIn(device: Device): boolean {
    return isMember(this.groupAt(device), device.account);
  }

  /**
   * Two different devices, but maybe of one account: Ann's phone may cross with her laptop.
   */
  #pair(): [Device, Device] {
    const able = this.devices.filter((device) => this.#isIn(device));
    const one = this.#dice.pick(able) as Device;
    const other = this.#dice.pick(able.filter((device) => device !== one)) as Device;
    return [one, other];
  }

  async #actAt(device: Device): Promise<Done | undefined> {
    const group = this.groupAt(device);
    const { admin } = device.phone.app.groups;
    if (!group || !this.#isIn(device)) return undefined;
    const chat = this.#chatAt(device.phone);
    const accounts = [...new Set(this.devices.map(({ account }) => account))];
    // Without the own account, so nobody removes or demotes themselves here; they can only leave.
    const others = accounts.filter((account) => account !== device.account);
    // When nobody fits, `pick` finds nothing in the empty list and "" is given, which stops the
    // deed at the end of `#actAt`.
    const pick = (fits: (account: string) => boolean) => this.#dice.pick(others.filter(fits)) ?? "";
    // Functions, so that only the chosen deed draws from the dice or uses up a name.
    const choices = {
      remove: () => pick((account) => isMember(group, account)),
      add: () => pick((account) => !isMember(group, account)),
      promote: () => pick((account) => isMember(group, account) && !isAdmin(group, account)),
      demote: () => pick((account) => isAdmin(group, account)),
      rename: () => `Name ${++this.#names}`,
    };
    // "remove" and "add" stand twice, so each has two chances in eight and the others have one.
    const what = this.#dice.pick([
      "remove",
      "remove",
      "add",
      "add",
      "promote",
      "demote",
      "rename",
      "leave",
    ] as const);
    // Whoever is no admin can do nothing but leave, whatever was drawn.
    if (!what || what === "leave" || !isAdmin(group, device.account))
      return (await admin.groupLeave(chat)) ? { what: "leave", about: device.account } : undefined;
    const about = choices[what]();
    const deeds = {
      remove: () => admin.groupRemoveMember(chat, about),
      add: () => admin.groupAddMembers(chat, [about]),
      promote: () => admin.groupPromote(chat, about),
      demote: () => admin.groupDemote(chat, about),
      rename: () => admin.groupRename(chat, about),
    };
    return about && (await deeds[what]()) ? { what, about } : undefined;
  }

  /** So that there is always somebody to argue with. */
  async #restock(): Promise<void> {
    // The first device that takes itself for an admin does the work, as Ann may have left or been
    // demoted.
    const runner = this.devices.find((device) => isAdmin(this.groupAt(device), device.account));
    if (!runner) throw new Error("nobody runs the group");
    const { admin } = runner.phone.app.groups;
    const chat = this.#chatAt(runner.phone);
    // Only Bob, Eve, Cem and Di are brought back. Ann and Flo are in or out as the deeds left
    // them.
    for (const { account } of this.devices.slice(2, 6)) {
      if (!isMember(chat.group, account)) await admin.groupAddMembers(chat, [account]);
      // Read again for each account, so that nobody more is promoted once there are three admins.
      if ((chat.group?.admins.length ?? 0) < 3) await admin.groupPromote(chat, account);
    }
    await this.#clock.skip(minutes(1));
  }

  async #everybodyWrites(text: string): Promise<void> {
    for (const device of this.devices) {
      // A device that believes itself outside stays silent, and `#misdelivered` expects no text
      // from it.
      if (!this.#isIn(device)) continue;
      await device.phone.app.outgoing.sendMessage(this.#chatAt(device.phone), `${text} from ${device.name}`);
      await this.#clock.skip(seconds(20));
    }
  }

  #disagreements(): string[] {
    const inside = this.devices.filter((device) => this.#isIn(device));
    const told = inside.map((device) => {
      const { admins = [], members = [], name } = this.groupAt(device) ?? {};
      // Sorted, so that a different order of the same people is no disagreement.
      const names = (accounts: string[]) => accounts.map((account) => this.#nameOf(account)).sort();
      return `${names(members)}, run by ${names(admins)}: ${name}`;
    });
    // Ends here, because without a common view there is no list to measure the others by.
    if (new Set(told).size > 1) return inside.map(({ name }, place) => `${name} has ${told[place]}`);
    // The views are the same by now, so the first one speaks for all inside. What can still be
    // wrong is a device that they count as a member while it believes itself out.
    const members = inside[0] ? (this.groupAt(inside[0])?.members ?? []) : [];
    return this.devices
      .filter((device) => members.includes(device.account) !== this.#isIn(device))
      .map((device) => `${device.name} is ${this.#isIn(device) ? "in" : "out"} for themselves alone`);
  }

  /** Of admins who take each other's rights, one has to give way. A leave never does. */
  #undone(done: readonly Done[]): string[] {
    const [inside] = this.devices.filter((device) => this.#isIn(device));
    // If Bob removes Cem while Eve renames the group, there are two deeds and Cem may be back. If
    // the removal was the only deed, his return is a fault.
    const isContested = done.some(({ what }) => what === "demote" || what === "remove") && done.length > 1;
    return done.flatMap(({ about, what }) => {
      const isBack = inside && isMember(this.groupAt(inside), about);
      const isDecided = what === "leave" || (what === "remove" && !isContested);
      // Somebody who was also added in this crossing may rightly be in.
      const isAdded = done.some((other) => other.what === "add" && other.about === about);
      return isBack && isDecided && !isAdded ? [`${this.#nameOf(about)} is back`] : [];
    });
  }

  /** What was written last is with all members, and with nobody else. */
  async #misdelivered(): Promise<string[]> {
    // Rebuilds the texts from the names, so the word must be the one that `cross` gives to
    // `#everybodyWrites`.
    const writers = this.devices
      .filter((device) => this.#isIn(device))
      .map(({ name }) => `Ahoy from ${name}`);
    const faults: string[] = [];
    for (const device of this.devices) {
      const texts = this.groupAt(device) ? await textsAt(device.phone, this.gid) : [];
      const lacking = writers.filter((text) => !texts.includes(text));
      if (this.#isIn(device) && lacking.length > 0) faults.push(`${device.name} lacks ${lacking}`);
      if (!this.#isIn(device) && texts.length > 0) faults.push(`${device.name} reads ${texts}`);
      // Emptied, so that texts of this crossing can't pass for those of the next, which read the
      // same.
      if (this.groupAt(device)) await device.phone.app.conversations.clearChat(this.#chatAt(device.phone));
    }
    return faults;
  }

  /**
   * Gives "Ann" for the laptop too, and hands back whatever is no known account, such as a new
   * group name.
   */
  #nameOf(account: string): string {
    return this.devices.find((device) => device.account === account)?.name ?? account;
  }
}
