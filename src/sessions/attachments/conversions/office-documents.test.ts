import { strToU8, zipSync } from 'fflate'
import { describe, expect, it } from 'vitest'
import { extractDocumentAttachments } from './office-documents'

type Entries = Record<string, string | Uint8Array>

const png = Uint8Array.from([137, 80, 78, 71, 13, 10, 26, 10, 0])
const zip = (entries: Entries) =>
  zipSync(Object.fromEntries(Object.entries(entries).map(([name, data]) => [name, typeof data === 'string' ? strToU8(data) : data])))
const relationships = (targets: Record<string, string>, type = 'x/image') => {
  return `<Relationships>${Object.entries(targets)
    .map(([id, target]) => `<Relationship Id="${id}" Type="${type}" Target="${target}"/>`)
    .join('')}</Relationships>`
}
const picture = (id: string) => `<w:p><a:blip r:embed="${id}"/></w:p>`

async function convert(name: string, entries: Entries, takenNames: string[] = []) {
  const result = await extractDocumentAttachments(new File([zip(entries)], name), takenNames)
  return result && { blocks: (await result.textFile.text()).split('\n\n'), images: result.images.map((image) => image.name) }
}

describe('formats', () => {
  it('reads a Word document with its pictures, each once and under a free name', async () => {
    expect(
      await convert(
        'Plan Q1.DOCX',
        {
          'word/document.xml':
            '<w:p/><w:p><w:pPr/><w:t>a &amp;lt; &#x1F600;</w:t><w:tab/><w:t xml:space="preserve">b</w:t><w:br/></w:p>' +
            ['1', '2', '3', '9'].map(picture).join(''),
          'word/_rels/document.xml.rels': relationships({ 1: 'media/a.png', 2: 'media/b.emf', 3: 'media/c.png' }),
          'word/header1.xml': picture('1'),
          'word/_rels/header1.xml.rels': relationships({ 1: '/word/media/a.png' }),
          'word/media/a.png': png,
          'word/media/c.png': 'no picture',
        },
        ['PLAN-Q1-IMAGE-1.png'],
      ),
    ).toEqual({
      blocks: [
        '# Document',
        'a &lt; 😀\tb',
        '[Plan-Q1-image-2.png]',
        '[Unsupported embedded image omitted: b.emf]',
        '[Invalid embedded image omitted: c.png]',
        '[Embedded image reference could not be resolved]',
        '## Header',
        '[Plan-Q1-image-2.png]\n',
      ],
      images: ['Plan-Q1-image-2.png'],
    })
  })

  it.each<[string, Entries, string[]]>([
    [
      'a.pptx',
      {
        'ppt/slides/slide10.xml': '<p:sld/>',
        'ppt/slides/slide2.xml': '<a:p><a:t>First</a:t></a:p>',
        'ppt/slides/_rels/slide2.xml.rels': relationships({ n: '../notesSlides/n.xml' }, 'x/notesSlide'),
        'ppt/notesSlides/n.xml': '<a:p><a:t>Smile</a:t></a:p>',
      },
      ['# Presentation', '## Slide 1', 'First', '### Slide 1 notes', 'Smile', '## Slide 2', '[Empty slide]\n'],
    ],
    [
      'a.xlsx',
      {
        'xl/workbook.xml': '<sheets><sheet name="Sums" r:id="s"/><sheet name="Gone" r:id="x"/></sheets>',
        'xl/_rels/workbook.xml.rels': relationships({ s: 'worksheets/s.xml' }),
        'xl/sharedStrings.xml': '<si/><si><t>say "hi"</t></si>',
        'xl/worksheets/s.xml':
          '<row><c r="A1" s="3"/><c r="B1" t="s"><v>1</v></c><c r="D1" t="b"><v>1</v></c></row>' +
          '<row><c r="B2"><f>1+1</f><v>2</v></c><c r="C2" t="s"><v>7</v></c><c r="D2" t="inlineStr"><is><t>x</t></is></c></row>' +
          '<row><c r="A5"><v>1</v></c><c r="AZ5"><v>2</v></c></row><drawing r:id="d"/>',
        'xl/worksheets/_rels/s.xml.rels': relationships({ d: '../d.xml' }),
        'xl/d.xml': '<xdr:oneCellAnchor><xdr:col>2</xdr:col><xdr:row>3</xdr:row><a:blip r:embed="p"/></xdr:oneCellAnchor>',
        'xl/_rels/d.xml.rels': relationships({ p: 'p.png' }),
        'xl/p.png': png,
      },
      [
        '# Workbook',
        '## Sheet: Sums',
        'Range: B1:D2\n"say ""hi"""\t\tTRUE\n2\t\tx',
        'Cells: A5\t1 | AZ5\t2',
        'Image at C4: [a-image-1.png]\n',
      ],
    ],
    [
      'a.odt',
      {
        'content.xml': '<text:h>Title</text:h><text:p>a<text:s text:c="250"/><text:span>b</text:span><text:line-break/>c</text:p>',
      },
      ['# Document', 'Title', `a${' '.repeat(100)}[150 additional spaces omitted]b\nc\n`],
    ],
    [
      'a.odp',
      {
        'content.xml': '<draw:page draw:name="Intro"><draw:image xlink:href="p.png"/></draw:page><draw:page></draw:page>',
        'p.png': png,
      },
      ['# Presentation', '## Slide: Intro', '[a-image-1.png]', '## Slide: 2\n'],
    ],
    [
      'a.ods',
      {
        'content.xml':
          '<table:table table:name="S"><table:table-row><table:table-cell/>' +
          '<table:table-cell><text:p>b</text:p></table:table-cell></table:table-row></table:table>',
      },
      ['# Workbook', '## Sheet: S', ' | b\n'],
    ],
    [
      'prefixes.xlsx',
      {
        'xl/workbook.xml':
          '<?xml version="1.0"?><x:workbook xmlns:x="http://schemas.openxmlformats.org/spreadsheetml/2006/main" ' +
          'xmlns:rel="http://purl.oclc.org/ooxml/officeDocument/relationships"><x:sheet name="S" rel:id="s"/></x:workbook>',
        'xl/_rels/workbook.xml.rels': relationships({ s: 's.xml' })
          .replaceAll('Relationship', 'ns0:Relationship')
          .replace('>', ' xmlns:ns0="http://schemas.openxmlformats.org/package/2006/relationships">'),
        'xl/s.xml':
          '<x:worksheet xmlns:x="http://purl.oclc.org/ooxml/spreadsheetml/main"><x:row><x:c r="A1"><x:v>1</x:v></x:c></x:row></x:worksheet>',
      },
      ['# Workbook', '## Sheet: S', 'Range: A1:A1\n1\n'],
    ],
    [
      'no-prefix.docx',
      {
        'word/document.xml':
          '<document xmlns="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><p><r><t>Text</t></r></p></document>',
      },
      ['# Document', 'Text\n'],
    ],
    [
      'text-box.docx',
      {
        'word/document.xml':
          '<w:p><w:t>Before </w:t><mc:AlternateContent><mc:Choice><w:p><w:t>Box</w:t></w:p><w:p><w:t>more</w:t></w:p></mc:Choice>' +
          '<mc:Fallback><w:p><w:t>Box</w:t></w:p><mc:Fallback/></mc:Fallback></mc:AlternateContent><w:t>and after</w:t></w:p>' +
          '<w:p><mc:Fallback><a:blip r:embed="1"/></mc:Fallback></w:p>',
      },
      ['# Document', 'Before and after', 'Box', 'more', '[Embedded image reference could not be resolved]\n'],
    ],
    [
      'notes.odt',
      {
        'content.xml':
          '<text:tracked-changes><text:p>Deleted</text:p></text:tracked-changes>' +
          '<text:h>A title<office:annotation><dc:creator>Ann</dc:creator><text:p>Comment</text:p></office:annotation> goes on</text:h>' +
          '<text:p>One<text:note><text:p>Note<draw:text-box><text:p>In it</text:p></draw:text-box></text:p></text:note>, two</text:p>',
      },
      ['# Document', 'A title goes on', 'Comment', 'One, two', 'Note', 'In it\n'],
    ],
  ])('reads %s', async (name, entries, blocks) => expect((await convert(name, entries))?.blocks).toEqual(blocks))

  it('gives nothing for other files, or without the main part', async () => {
    expect([await convert('a.doc', {}), await convert('a.docx', { 'other.xml': '<a/>' })]).toEqual([undefined, undefined])
    expect(await convert('a.xlsx', { 'xl/workbook.xml': '<unknown:workbook/>' })).toBeUndefined()
  })

  it('cuts a long text before a citation, not through it, and drops the pictures behind', async () => {
    const result = await convert('a.odt', {
      'content.xml': `<text:p>${'x'.repeat(499_940)}<draw:image xlink:href="p.png"/>${'y'.repeat(99)}</text:p>`,
      'p.png': png,
    })
    expect(result?.blocks.join('\n\n').slice(-43)).toBe('xx\n\n\n[Document text truncated by Morvalen]\n')
    expect(result?.images).toEqual([])
  })
})

describe('hostile archives', () => {
  const mebibyte = 1024 * 1024

  it.each(['../evil.xml', '/abs.xml', 'a//b.xml', 'C:/x.xml', 'a\\b.xml', 'a\n.xml'])('refuses the path %j', async (path) => {
    await expect(convert('a.docx', { [path]: 'x' })).rejects.toThrow('Document contains an unsafe file path')
  })

  it('refuses too many entries', async () => {
    await expect(convert('a.docx', Object.fromEntries(Array.from({ length: 5001 }, (_, index) => [`f${index}`, ''])))).rejects.toThrow(
      'too many files',
    )
  })

  it('refuses an entry that is larger than it says', async () => {
    const bytes = zip({ 'word/document.xml': new Uint8Array(9 * mebibyte) })
    const view = new DataView(bytes.buffer)
    view.setUint32(22, 100, true)
    view.setUint32(view.getUint32(bytes.length - 6, true) + 24, 100, true)
    await expect(extractDocumentAttachments(new File([bytes], 'a.docx'))).rejects.toThrow('XML that is too large')
  })

  it('gets through tags that never close, and cells that all hold the same huge text', async () => {
    expect((await convert('a.docx', { 'word/document.xml': '<w:p>'.repeat(200_000) + '<w:p '.repeat(200_000) }))?.blocks).toEqual([
      '# Document\n',
    ])
    const result = await convert('a.xlsx', {
      'xl/workbook.xml': '<sheet r:id="s"/>',
      'xl/_rels/workbook.xml.rels': relationships({ s: 's.xml' }),
      'xl/sharedStrings.xml': `<si><t>${'"'.repeat(mebibyte)}</t></si>`,
      'xl/s.xml': '<row><c r="A1" t="s"><v>0</v></c></row>'.repeat(20_000),
    })
    expect(result?.blocks.join('\n\n')).toHaveLength(500_000)
  })
})
