/**
 * A PDF with one line of text on each page, blown up by a stream of `padding` bytes that no page uses. Each page leads to
 * `link` wherever it is clicked.
 */
export function samplePdf(lines: readonly string[], padding = 0, link?: string): Buffer {
  const annotation = `<< /Type /Annot /Subtype /Link /Rect [0 0 612 792] /A << /S /URI /URI (${link}) >> >>`;
  const stream = (data: string) => `<< /Length ${data.length} >>\nstream\n${data}\nendstream`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${lines.length} /Kids [${lines.map((_, page) => `${5 + 2 * page} 0 R`).join(' ')}] >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    stream('x'.repeat(padding)),
    ...lines.flatMap((line, page) => [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Resources << /Font << /F 3 0 R >> >> /Contents ${6 + 2 * page} 0 R ${link ? `/Annots [${annotation}]` : ''} >>`,
      stream(`BT /F 36 Tf 72 700 Td (${line}) Tj ET`),
    ]),
  ];
  let body = '%PDF-1.4\n';
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, object] of objects.entries()) {
    table += `${String(body.length).padStart(10, '0')} 00000 n \n`;
    body += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  const trailer = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${body.length}\n%%EOF\n`;
  return Buffer.from(body + table + trailer, 'latin1');
}
