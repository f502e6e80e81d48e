const KB = 1024;
const MB = 1024 * KB;

export function byteSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${Math.round(bytes / KB)} KB`;
  const megabytes = bytes / MB;
  return `${megabytes < 10 ? megabytes.toFixed(1) : Math.round(megabytes)} MB`;
}

/** Finer than `byteSize`: always to a tenth, which is dropped when it is 0. */
export function sizeText(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  const [unit, name] = bytes < MB ? [KB, "KB"] : [MB, "MB"];
  return `${Math.round((bytes / unit) * 10) / 10} ${name}`;
}
