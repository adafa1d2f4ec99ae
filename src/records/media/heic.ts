/** Whether it is a photo as iPhones take them, which no browser but theirs can read. By its first bytes, whatever its file is called. */
export function isHeic(bytes: Uint8Array): boolean {
  const length = (bytes[2] ?? 0) * 256 + (bytes[3] ?? 0);
  const [size, type, ...brands] = String.fromCharCode(...bytes.subarray(0, length)).match(/.{4}/gs) ?? [];
  return size !== undefined && type === "ftyp" && brands.some((brand) => /^he(ic|ix|im|is)$/.test(brand));
}
