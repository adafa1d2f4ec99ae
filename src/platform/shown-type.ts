/**
 * The type under which somebody else's bytes may get an address of this page. Anything but a picture, a sound or a
 * video would be a document with the rights of the page, and so would a picture that is written in XML.
 */
export function shownType(contentType: string): string {
  const type = contentType.split(";")[0]?.trim().toLowerCase() ?? "";
  return /^(image|audio|video)\/[\w.-]+$/.test(type) ? type : "application/octet-stream";
}
