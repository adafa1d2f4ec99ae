/** A quiet tone: one channel, 8,000 samples a second, of one byte each. */
export function wav(seconds: number): Uint8Array {
  const length = seconds * 8000;
  const riff = 0x46464952;
  const wave = 0x45564157;
  const format = 0x20746d66;
  const data = 0x61746164;
  // Eleven words of four bytes make a header of 44. The second word leaves out the first eight of
  // them, so one second, with 8,000 samples, gives 36 + 8,000 = 8,036.
  const header = new Uint32Array([
    riff,
    36 + length,
    wave,
    format,
    16,
    0x10001,
    8000,
    8000,
    0x80001,
    data,
    length,
  ]);
  const samples = Uint8Array.from({ length }, (_, at) => 128 + 6 * Math.sin(at / 3));
  const file = new Uint8Array(header.byteLength + length);
  file.set(new Uint8Array(header.buffer));
  file.set(samples, header.byteLength);
  return file;
}
