/*
 * Sends one letter through nodemailer over a socket from net.dial, and turns what goes wrong into
 * a PlatformError. One timer spans both connecting and sending, and the socket is closed at the
 * end either way. The timer, the attachment's reader and the catch block share mayHaveIt, which
 * decides whether a failure means that the letter wasn't taken, or that nobody knows.
 */
import { Readable } from "node:stream";
import { type MailLetter, PlatformError } from "../../platform.ts";
import { platformError } from "../errors.ts";
import type { NodeSocket } from "../net/net.ts";
import type { ServerParts } from "./own-servers.ts";

export async function sendMail(
  { clock, net }: ServerParts,
  { host, port, ssl, user, password, from, to, subject, text, attachment, limit, until }: MailLetter,
): Promise<void> {
  const { default: nodemailer } = await import("nodemailer");
  let socket: NodeSocket | undefined;
  /** The server has got all of the letter, or has taken too long over it. */
  let mayHaveIt = false;
  // Before dial has returned there is no socket, so the server can't have the letter. Later,
  // destroying the socket is what makes sendMail fail and leads to the catch block.
  const timer = clock.after(limit, () => {
    mayHaveIt = socket !== undefined;
    socket?.raw.destroy();
  });
  const pieces = async function* (path: string) {
    yield* net.piecesOf(path);
    mayHaveIt = true;
  };
  try {
    socket = await net.dial({ host, port, secure: ssl, limit, until });
    // With ssl the socket is encrypted already, and secured tells nodemailer so. Without it,
    // requireTLS insists on an upgrade before the password goes out.
    const transport = nodemailer.createTransport({
      host,
      port,
      secure: ssl,
      requireTLS: !ssl,
      auth: { user, pass: password },
      connection: socket.raw,
      secured: ssl,
      tls: { servername: host, ca: net.authorityOf(host) },
      // Nothing in a letter may name a file or an address to fetch.
      disableFileAccess: true,
      disableUrlAccess: true,
    });
    await transport.sendMail({
      subject,
      text,
      // As objects, since a text could hold several addresses.
      from: { name: "", address: from },
      to: { name: "", address: to },
      ...(attachment && {
        attachments: [{ filename: attachment.name, content: Readable.from(pieces(attachment.path)) }],
      }),
    });
  } catch (error) {
    const failure = failureOf(error);
    // A refusal such as 550 is a clear no, even after the whole attachment went out. A connection
    // lost at that point becomes "unanswered".
    throw mayHaveIt && failure.code !== "answered"
      ? new PlatformError("unanswered", "the mail server didn't say whether it took the letter")
      : failure;
  } finally {
    timer.stop();
    await socket?.close();
  }
}

function failureOf(error: unknown): PlatformError {
  if (error instanceof PlatformError) return error;
  const { code, message, response, responseCode } = error as {
    code?: string;
    message: string;
    response?: string;
    responseCode?: number;
  };
  if (code === "EAUTH") return new PlatformError("denied", response ?? message);
  if (code === "ETLS") return new PlatformError("not-available", "the server offers no secure connection");
  if (code === "ESOCKET" || code === "ECONNECTION") {
    const isTls = /certificate|ssl|tls/i.test(message);
    return isTls ? new PlatformError("tls", message) : platformError(new PlatformError("reset", message));
  }
  if (code === "ETIMEDOUT") return new PlatformError("timeout", message);
  // Has to come after the checks above, since their codes begin with E too.
  if (code?.startsWith("E")) return new PlatformError("answered", response ?? message, responseCode);
  return platformError(error);
}
