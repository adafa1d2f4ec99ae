import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";

/** An IPv4 address with a port. */
export interface Endpoint {
  readonly address: string;
  readonly port: number;
}

export const methods = {
  binding: 1,
  allocate: 3,
  refresh: 4,
  send: 6,
  data: 7,
  createPermission: 8,
  channelBind: 9,
} as const;

/** The bits of a message's type that aren't its method. */
export const classes = { request: 0, indication: 0x010, success: 0x100, error: 0x110 } as const;

const attributeTypes = {
  username: 0x06,
  integrity: 0x08,
  errorCode: 0x09,
  channel: 0x0c,
  lifetime: 0x0d,
  peerAddress: 0x12,
  data: 0x13,
  realm: 0x14,
  nonce: 0x15,
  relayedAddress: 0x16,
  transport: 0x19,
  mappedAddress: 0x20,
} as const;

export type AttributeName = keyof typeof attributeTypes;
export type Attributes = { readonly [Name in AttributeName]?: Buffer };

const headerLength = 20;
const integrityLength = 24;
const cookie = 0x2112a442;

/** A message of STUN (RFC 5389), as far as TURN (RFC 5766) over UDP and IPv4 needs it. */
export class StunMessage {
  readonly method: number;
  readonly class: number;
  readonly id: Buffer;

  private constructor(
    private readonly bytes: Buffer,
    private readonly attributes: readonly { type: number; at: number; value: Buffer }[],
  ) {
    this.method = bytes.readUInt16BE(0) & ~classes.error;
    this.class = bytes.readUInt16BE(0) & classes.error;
    this.id = bytes.subarray(8, headerLength);
  }

  /** Reads a message, or gives none for whatever isn't one. */
  static read(bytes: Buffer): StunMessage | undefined {
    if (bytes.length < headerLength || bytes.length % 4 !== 0) return undefined;
    if (bytes.readUInt32BE(4) !== cookie || bytes.readUInt16BE(2) !== bytes.length - headerLength)
      return undefined;
    const attributes = [];
    for (let at = headerLength; at < bytes.length; ) {
      const type = bytes.readUInt16BE(at);
      const length = bytes.readUInt16BE(at + 2);
      if (at + 4 + length > bytes.length) return undefined;
      attributes.push({ type, at, value: bytes.subarray(at + 4, at + 4 + length) });
      // The signature covers only what precedes it: anybody could have appended the rest.
      if (type === attributeTypes.integrity) break;
      at += 4 + padded(length);
    }
    return new StunMessage(bytes, attributes);
  }

  all(name: AttributeName): Buffer[] {
    return this.attributes.filter(({ type }) => type === attributeTypes[name]).map(({ value }) => value);
  }

  get(name: AttributeName): Buffer | undefined {
    return this.all(name)[0];
  }

  /** An attribute of four bytes. */
  number(name: AttributeName): number | undefined {
    const value = this.get(name);
    return value?.length === 4 ? value.readUInt32BE() : undefined;
  }

  isSignedWith(key: Buffer): boolean {
    const last = this.attributes.at(-1);
    if (last?.type !== attributeTypes.integrity || last.value.length !== 20) return false;
    return timingSafeEqual(last.value, signatureOf(this.bytes.subarray(0, last.at), key));
  }
}

export function writeStun(
  type: number,
  attributes: Attributes,
  { id = randomBytes(12), key }: { id?: Buffer; key?: Buffer | undefined } = {},
): Buffer {
  const written = Object.entries(attributes).map(([name, value]) =>
    framed(attributeTypes[name as AttributeName], value),
  );
  let bytes = Buffer.concat([uint32(type << 16), uint32(cookie), id, ...written]);
  if (key) bytes = Buffer.concat([bytes, framed(attributeTypes.integrity, signatureOf(bytes, key))]);
  bytes.writeUInt16BE(bytes.length - headerLength, 2);
  return bytes;
}

/** A number, a length and padded bytes: the form of an attribute, and also that of data on a channel. */
export function framed(type: number, value: Buffer): Buffer {
  const bytes = Buffer.alloc(4 + padded(value.length));
  bytes.writeUInt16BE(type, 0);
  bytes.writeUInt16BE(value.length, 2);
  value.copy(bytes, 4);
  return bytes;
}

export function isChannel(number: number): boolean {
  return number >= 0x4000 && number <= 0x7fff;
}

export function readChannelData(bytes: Buffer): { channel: number; data: Buffer } | undefined {
  if (bytes.length < 4 || !isChannel(bytes.readUInt16BE(0))) return undefined;
  const end = 4 + bytes.readUInt16BE(2);
  return end <= bytes.length ? { channel: bytes.readUInt16BE(0), data: bytes.subarray(4, end) } : undefined;
}

/** Addresses travel masked with the cookie, so that routers don't rewrite them. */
export function writeEndpoint({ address, port }: Endpoint): Buffer {
  const plain = Buffer.from(address.split(".").map(Number)).readUInt32BE();
  return Buffer.concat([uint32(0x1_0000 | (port ^ (cookie >>> 16))), uint32(plain ^ cookie)]);
}

/** Reads an address with its port. Gives none for IPv6. */
export function readEndpoint(value: Buffer | undefined): Endpoint | undefined {
  if (value?.length !== 8 || value[1] !== 1) return undefined;
  const address = uint32(value.readUInt32BE(4) ^ cookie).join(".");
  return { address, port: value.readUInt16BE(2) ^ (cookie >>> 16) };
}

export function nameOf({ address, port }: Endpoint): string {
  return `${address}:${port}`;
}

export function uint32(number: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(number >>> 0);
  return bytes;
}

/** The length in the signed header counts the signature itself, and nothing behind it. */
function signatureOf(signed: Buffer, key: Buffer): Buffer {
  const bytes = Buffer.from(signed);
  bytes.writeUInt16BE(bytes.length - headerLength + integrityLength, 2);
  return createHmac("sha1", key).update(bytes).digest();
}

function padded(length: number): number {
  return Math.ceil(length / 4) * 4;
}
