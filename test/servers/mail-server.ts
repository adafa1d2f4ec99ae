import { readFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { type ParsedMail, simpleParser } from "mailparser";
import { SMTPServer, type SMTPServerOptions } from "smtp-server";
import { onTestFinished } from "vitest";
import { emptyFolder } from "../folder.ts";
import { certificateIn } from "./backup-servers.ts";

/**
 * Takes letters of up to 20 MB, with all that encoding adds, from whoever has the password "pw", over TLS. A phone trusts it as "localhost"
 * when its build has `ca`.
 */
export async function mailServer(
  options: SMTPServerOptions = {},
): Promise<{ ca: string; letters: ParsedMail[]; port: number }> {
  const { ca, cert, key } = await certificateIn(await emptyFolder());
  const letters: ParsedMail[] = [];
  const server = new SMTPServer({
    cert: readFileSync(cert),
    key: readFileSync(key),
    disableReverseLookup: true,
    size: 20_000_000,
    onAuth: ({ password, username }, _, done) =>
      password === "pw" ? done(null, { user: username }) : done(new Error("wrong password")),
    onData: (stream, _, done) => {
      simpleParser(stream).then((letter) => {
        const tooLarge = Object.assign(new Error("Message size exceeds fixed limit"), { responseCode: 552 });
        if (stream.sizeExceeded) return done(tooLarge);
        letters.push(letter);
        done();
      }, done);
    },
    ...options,
  });
  server.on("error", () => {});
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => new Promise<void>((resolve) => server.close(resolve)));
  return { ca, letters, port: (server.server.address() as AddressInfo).port };
}
