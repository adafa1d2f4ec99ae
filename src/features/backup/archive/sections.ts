import type { AppState } from "#core/hall.ts";
import { asInteger, asMap, asObject, asObjects, asText, asTexts } from "#core/json.ts";
import { blockedWholly } from "#features/people/contacts/blocks.ts";
import { VoiceRequest } from "#features/zidure/requests/voice-request.ts";
import type { Json } from "#platform/platform.ts";
import { circleFromJson, circleToJson } from "#records/circle.ts";
import type { Rows } from "#storage/rows/rows.ts";
import { safeName } from "#storage/velmura-storage.ts";
import { groupFromBackup, groupToBackup } from "./group-record.ts";

/** What a backup holds beside its messages and files. Empty fields are left out. */
type BackupFields = { [name: string]: Json | undefined };

/** Where the chats of the backup are now. */
export interface RestoredChats {
  /** Nothing for a chat that isn't here. */
  idOf(id: string): string | undefined;
  /** The restore has begun the chat with this account. */
  isNew(account: string): boolean;
}

/** Fields that belong together. */
interface Section {
  readonly collect: (app: AppState) => Promise<BackupFields> | BackupFields;
  /** Adds what isn't here. Nobody has checked what the fields hold. */
  readonly restore: (app: AppState, fields: Record<string, unknown>, chats: RestoredChats) => Promise<void>;
  /** It has to be here before the chats are, or strangers and blocked people would be taken for friends. */
  readonly goesFirst?: boolean;
}

/** The list of recorded calls also travels between the user's devices. */
export const recordedCalls = callSection("recording_index", ({ recordings }) => recordings, "recordings");

/**
 * What the user has taken back from the others also travels between their devices. Without it, the next one would send friends again what the
 * user has kept here, and couldn't tell those who were away of the rest.
 */
export const keptBack: Section = {
  collect: ({ rows }) => ({
    withdrawn: Object.fromEntries(Array.from(rows.withdrawn.all, ([chat, wires]) => [chat, [...wires]])),
    unsent: Object.fromEntries(
      Array.from(rows.unsent.all, ([chat, wires]) => [chat, Object.fromEntries(wires)]),
    ),
  }),
  async restore({ rows, takenBack }, fields, chats) {
    for (const [id, wires] of asMap(fields.withdrawn, asTexts)) {
      const chat = chats.idOf(id);
      if (chat !== undefined) for (const wire of wires) takenBack.keep(chat, wire);
    }
    for (const [id, wires] of asMap(fields.unsent, rows.unsent.form.read)) {
      const chat = chats.idOf(id);
      if (chat !== undefined) rows.unsent.set(chat, new Map([...wires, ...(rows.unsent.get(chat) ?? [])]));
    }
    await rows.saved();
  },
};

/** What others see of the user. */
export const profileSection = {
  collect: ({ handles }: AppState) => ({ handle: handles.myHandle, status: handles.myStatus }),
  async restore({ handles, log }: AppState, fields: Record<string, unknown>): Promise<void> {
    const handle = asText(fields.handle);
    const status = asText(fields.status);
    if (handle && !handles.myHandle && !(await handles.takeHandle(handle))) log("backup", "handle_restored");
    if (status) await handles.restoreStatus(status);
  },
};

/** In the order in which they are written and restored. A feature whose data travels adds its row. */
export const sections: readonly Section[] = [
  {
    goesFirst: true,
    collect: ({ book }) => ({ book: book.all as unknown as Json }),
    restore: ({ book }, fields) => book.restore(fields.book),
  },
  {
    goesFirst: true,
    collect: ({ blocks: { blockedPeers, blockFlags } }) => ({
      // 0 stands for everything.
      blocks: Object.fromEntries([...blockFlags, ...[...blockedPeers].map((one) => [one, 0] as const)]),
    }),
    async restore({ blocks, book }, fields) {
      for (const [account, flags] of asMap(fields.blocks, asInteger)) {
        // Somebody whom the backup has as blocked may have been let in again since.
        if (blocks.isBlocked(account) || blocks.flagsFor(account) !== 0 || book.last("block", account))
          continue;
        await blocks.follow(account, { parts: flags > 0 ? flags : blockedWholly, earlier: [] });
      }
    },
  },
  {
    goesFirst: true,
    collect: ({ requests }) => ({ requests: [...requests.requestIds] }),
    async restore({ requests }, fields, chats) {
      for (const account of asTexts(fields.requests))
        if (chats.isNew(account)) await requests.quarantine(account);
    },
  },
  {
    goesFirst: true,
    collect: ({ conversations, rows }) => ({
      peer_caps: Object.fromEntries(
        conversations.all.flatMap(({ contact: { accountId = "" } }) => {
          const caps = rows.peerCaps.get(accountId);
          return caps ? [[accountId, [...caps]] as const] : [];
        }),
      ),
    }),
    async restore({ sealing }, fields) {
      for (const [account, caps] of asMap(fields.peer_caps, asTexts)) sealing.saidElsewhere(account, caps);
    },
  },
  {
    goesFirst: true,
    collect: ({ groups }) => ({
      groups: groups.all.map(groupToBackup),
      // Who has put the user there may be no contact any more.
      welcome_groups: groups.all.filter((group) => groups.isWelcome(group)).map(({ id }) => id),
    }),
    async restore({ groups }, fields) {
      for (const id of asTexts(fields.welcome_groups)) groups.welcome.admit(id);
      for (const value of Array.isArray(fields.groups) ? fields.groups : []) {
        const group = groupFromBackup(value);
        if (group) await groups.known.restore(group);
      }
    },
  },
  profileSection,
  {
    async collect({ invites }) {
      const issued = Object.fromEntries(invites.preAuthIssued);
      const out = Object.fromEntries(invites.preAuthOut);
      return {
        preauth: invites.preAuthIssued.size + invites.preAuthOut.size > 0 ? { issued, out } : undefined,
      };
    },
    async restore({ invites }, fields) {
      const { issued, out } = asObject(fields.preauth) ?? {};
      invites.restore(asMap(issued, asInteger), asMap(out, asText));
    },
  },
  {
    collect: ({ conversations, disappearing }) => ({
      disappearing: Object.fromEntries(
        conversations.all
          .map(({ contact: { id } }) => [id, disappearing.chosenFor(id)] as const)
          .filter(([, seconds]) => seconds > 0),
      ),
    }),
    async restore({ disappearing }, fields, chats) {
      for (const [id, seconds] of asMap(fields.disappearing, asInteger)) {
        const chat = chats.idOf(id);
        // The timer may have been turned off since.
        if (chat !== undefined && seconds > 0 && disappearing.setAt(chat) === undefined)
          await disappearing.put(chat, seconds);
      }
    },
  },
  {
    collect: ({ rows }) => ({
      circles: Object.fromEntries(
        Array.from(rows.circles.all, ([id, circle]) => [id, circleToJson(circle)] as const),
      ),
      circle_of: Object.fromEntries(rows.circleOf.all),
    }),
    async restore({ circles, rows }, fields, chats) {
      const here = new Map<string, string>();
      for (const [id, circle] of asMap(fields.circles, circleFromJson)) {
        if (!circle.name.trim()) continue;
        const known = circles.circle(id) ?? circles.circleNamed(circle.name);
        if (!known) await circles.upsertCircle({ id, ...circle });
        here.set(id, known?.id ?? id);
      }
      for (const [id, of] of asMap(fields.circle_of, asText)) {
        const chat = chats.idOf(id);
        const circle = here.get(of) ?? circles.circle(of)?.id;
        if (chat !== undefined && circle !== undefined && !circles.hasEntry(chat))
          rows.circleOf.set(chat, circle);
      }
      await rows.saved();
    },
  },
  {
    collect: ({ contacts: { renamedContacts }, conversations }) => ({
      names: Object.fromEntries(
        conversations.all
          .filter(({ contact }) => renamedContacts.has(contact.id))
          .map(({ contact: { id, nickname } }) => [id, nickname]),
      ),
    }),
    async restore({ contacts, conversations }, fields, chats) {
      for (const [id, name] of asMap(fields.names, asText)) {
        const chat = conversations.byId(chats.idOf(id) ?? "");
        if (chat && !contacts.renamedContacts.has(chat.contact.id)) await contacts.renameContact(chat, name);
      }
    },
  },
  {
    // Friends tell theirs with each text, but may not write for long, or never again.
    collect: ({ conversations, handles }) => ({
      handles: Object.fromEntries(
        conversations.all.flatMap(({ contact: { accountId = "" } }) => {
          const handle = handles.peerHandles.get(accountId);
          return handle ? [[accountId, handle] as const] : [];
        }),
      ),
    }),
    async restore({ handles }, fields) {
      for (const [account, handle] of asMap(fields.handles, asText)) handles.hearHandle(account, handle);
    },
  },
  {
    collect: ({ chatSettings }) => ({ starred: [...chatSettings.starred] }),
    async restore({ chatSettings }, fields, chats) {
      const starred = asTexts(fields.starred).flatMap((id) => chats.idOf(id) ?? []);
      await chatSettings.starred.putAll(starred, true);
    },
  },
  {
    collect: ({ zidure: { holdings, v4, wallet } }) => {
      const isUsed = v4.onboarded || holdings.communities.value.size > 0 || wallet.id !== undefined;
      return { echoes_v4: isUsed ? (v4.toJson() as Json) : undefined };
    },
    async restore({ zidure }, fields) {
      const document = asObject(fields.echoes_v4);
      if (document) await zidure.v4.merge(document);
    },
  },
  {
    collect: ({ rows, zidure: { inbox, requests, sentRequests } }) => ({
      echo_handles: Object.fromEntries(rows.echoHandles.all),
      echo_sent: [...sentRequests.sentRequests.values()] as Json,
      echo_blocked: Object.fromEntries(inbox.blockedEchoKeys),
      echo_requests: requests.voiceRequests.map(VoiceRequest.toJson) as Json,
    }),
    async restore({ zidure: { inbox, met, sentRequests } }, fields) {
      await met.restore(fields.echo_handles);
      await sentRequests.restore(fields.echo_sent);
      await inbox.restoreBlocked(fields.echo_blocked);
      await inbox.takeTold({ requests: asObjects(fields.echo_requests), notices: [] });
    },
  },
  keptBack,
  recordedCalls,
  callSection("transcript_index", ({ transcripts }) => transcripts, "transcripts"),
  callSection("call_notes", ({ callNotes }) => callNotes),
];

/** What was kept of calls. The rows of recordings and transcripts have the names of their files in this folder. */
function callSection<Value>(
  name: string,
  rowsOf: (rows: AppState["rows"]) => Rows<Value>,
  folder?: "recordings" | "transcripts",
): Section {
  return {
    collect: ({ rows }) => {
      const { all, form } = rowsOf(rows);
      const kept = [...all].map(([id, value]) => [id, form.write?.(value) ?? value]);
      return { [name]: Object.fromEntries(kept) as Json };
    },
    async restore({ rows, storage }, fields) {
      const here = rowsOf(rows);
      for (const [id, record] of asMap(fields[name], here.form.read)) {
        if (here.has(id)) continue;
        const isThere =
          !folder || (id === safeName(id) && (await storage.hasSealed(`${storage.dirFor(folder)}/${id}`)));
        if (isThere) here.set(id, record);
      }
      await rows.saved();
    },
  };
}
