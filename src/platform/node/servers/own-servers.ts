/*
 * Bundles the clock, the network and the files once, and hands them to the functions that open an
 * SFTP session or send a letter. It keeps no connection itself: each call makes its own, and an
 * SFTP session is its caller's to close.
 */
import type { Clock } from "../../clock.ts";
import type { MailLetter, OwnServers, SftpLogin, SftpSession } from "../../platform.ts";
import type { NodeFiles } from "../files/files.ts";
import type { NodeNet } from "../net/net.ts";
import { sendMail } from "./mail.ts";
import { openSftp } from "./sftp.ts";

/** What it takes to speak to one. */
export interface ServerParts {
  readonly clock: Clock;
  readonly net: NodeNet;
  readonly files: NodeFiles;
}

export class NodeServers implements OwnServers {
  readonly #parts: ServerParts;

  constructor(clock: Clock, net: NodeNet, files: NodeFiles) {
    this.#parts = { clock, net, files };
  }

  sftp(to: SftpLogin): Promise<SftpSession> {
    return openSftp(this.#parts, to);
  }

  mail(letter: MailLetter): Promise<void> {
    return sendMail(this.#parts, letter);
  }
}
