import { asObject, asText } from "#core/json.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import type { ArchiveProblem, ArchivesToRead, FileKind, PlacedChat } from "#platform/archives.ts";
import { fileKinds } from "#platform/archives.ts";
import type { Contact } from "#records/conversation.ts";
import type { ArchiveMachine, BlockingFile } from "./archive-machine.ts";
import { linkOf } from "./chain-state.ts";
import { headerAt, headerIn, opensWith, type SealedPlace, unsealedPieces } from "./container.ts";
import { JsonWalk } from "./json-walk.ts";

/** Why a backup can't be taken. */
export class ArchiveRefusal extends Error {
  override readonly name = "ArchiveRefusal";
  /** How many archives before the one that is at fault are a chain from its beginning on. */
  whole = 0;
  constructor(
    readonly problem: ArchiveProblem,
    detail: string = problem,
  ) {
    super(detail);
  }
}

/** A file in an archive, and where its bytes begin. */
export interface Body {
  readonly member: Member;
  readonly at: number;
  readonly len: number;
  readonly cat: FileKind;
  /** As the archive has it: no name to write to. */
  readonly name: string;
  readonly chat: string | undefined;
  readonly message: string | undefined;
  readonly role: string | undefined;
  readonly who: string | undefined;
  readonly k: string | undefined;
}

/** One archive that was opened: nothing of its header was changed. */
export interface Member {
  readonly file: BlockingFile;
  readonly place: SealedPlace;
  readonly key: Uint8Array;
  /** It is a chat that was exported, and no backup. */
  readonly ofOneChat: boolean;
  /** What its header holds beside messages and files. */
  readonly fields: Map<string, unknown>;
  readonly bodies: Body[];
}

/** Opens archives one after the other, and fails unless they are one backup. Close them afterwards. */
export async function openMembers(machine: ArchiveMachine, job: ArchivesToRead): Promise<Member[]> {
  const members: Member[] = [];
  try {
    for (const path of job.paths) members.push(await openMember(machine, path, job));
    mustBeWhole(members);
    return members;
  } catch (error) {
    closeMembers(members);
    if (error instanceof ArchiveRefusal) error.whole = linkedIn(members);
    throw error;
  }
}

export function closeMembers(members: Member[]): void {
  for (const { file } of members) file.close();
}

async function openMember(machine: ArchiveMachine, path: string, job: ArchivesToRead): Promise<Member> {
  if (machine.sizeOf(path) === undefined) throw new ArchiveRefusal("missing");
  const file = machine.open(path, "read");
  try {
    const header = headerIn(file);
    if (!header) throw new ArchiveRefusal("damaged", "no header");
    const { hasFiles, ofOneChat, place } = header;
    const key = await keyOf(machine, place, job);
    const member: Member = { file, place, key, ofOneChat, fields: new Map(), bodies: [] };
    try {
      readHeader(machine, member, hasFiles);
    } catch (error) {
      throw error instanceof ArchiveRefusal ? error : new ArchiveRefusal("damaged", String(error));
    }
    return member;
  } catch (error) {
    file.close();
    throw error;
  }
}

async function keyOf(machine: ArchiveMachine, place: SealedPlace, { keys, signal }: ArchivesToRead) {
  for (const text of keys) {
    const key = fromBase64(text);
    if (await opensWith(machine, place, key, signal)) return key;
  }
  throw new ArchiveRefusal("unopened");
}

export function headerOf(machine: ArchiveMachine, { key, place }: Member): JsonWalk {
  return new JsonWalk(unsealedPieces(machine, place, key));
}

function readHeader(machine: ArchiveMachine, member: Member, hasFiles: boolean): void {
  const json = headerOf(machine, member);
  let at = headerAt + member.place.length;
  for (const name of json.keys()) {
    if (name === "messages" || name === "pad") json.skip();
    else if (name === "media" && json.isList())
      for (const _ of json.elements()) {
        const body = hasFiles && bodyOf(json.take(), member, at);
        if (!body) continue;
        member.bodies.push(body);
        at += body.len;
      }
    else member.fields.set(name, json.take());
  }
  if (hasFiles && at > member.file.size) throw new ArchiveRefusal("damaged", "files are missing");
}

/** Nothing for an entry that takes no bytes. */
function bodyOf(value: unknown, member: Member, at: number): Body | undefined {
  const entry = asObject(value);
  if (!entry) return undefined;
  const { c, cat, id, k, n, role, who, len = 0 } = entry;
  if (typeof len !== "number" && len !== null) throw new ArchiveRefusal("damaged", "a length is no number");
  const length = Math.trunc(len ?? 0);
  if (!(length > 0)) return undefined;
  return {
    member,
    at,
    len: length,
    name: asText(n) ?? "",
    cat: fileKinds.find((kind) => kind === cat) ?? "media",
    chat: asText(c),
    message: asText(id),
    role: asText(role),
    who: asText(who),
    k: asText(k),
  };
}

function mustBeWhole(members: Member[]): void {
  const [first] = members;
  if (!first) throw new ArchiveRefusal("gap", "chain_empty");
  if (members.length === 1 && !linkOf(first.fields.get("chain"))) return;
  const linked = linkedIn(members);
  if (linked < members.length) throw new ArchiveRefusal("gap", `chain_gap_${linked}`);
}

/** How many of them, from the first on, are one chain from its beginning on. */
function linkedIn(members: readonly Member[]): number {
  const links = members.map(({ fields }) => linkOf(fields.get("chain")));
  const end = links.findIndex((link, index) => link?.seq !== index || link.id !== links[0]?.id);
  return end < 0 ? links.length : end;
}

/** The chats that the newest archive lists. */
export function contactsOf(members: Member[]): Contact[] {
  const listed = members.at(-1)?.fields.get("contacts");
  return (Array.isArray(listed) ? listed : []).flatMap((value): Contact[] => {
    const { account, handle, id, nickname } = asObject(value) ?? {};
    if (typeof id !== "string" || !id) return [];
    const names = { nickname: asText(nickname) ?? "Contact", handle: asText(handle) ?? "" };
    return [{ id, ...names, online: false, accountId: asText(account) || undefined }];
  });
}

export type Places = Map<string, PlacedChat>;
