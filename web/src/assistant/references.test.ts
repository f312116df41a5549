import { expect, test } from 'vitest'
import { chooseReferences } from '../model/assistant/meant-cards'
import { updateNode } from '../model/graph/edit'
import { graphOf, node } from '../model/sample-graph'
import { checkReferences, hasChosenPictures, picturesOf, picturesWithThoseOf } from './references'

test('a question can be answered while its pictures are there, whatever else has arrived', () => {
  const picture = (id: string) => node(id, 'image-display', { assetIds: [`${id}1`, `${id}2`] })
  const asked = graphOf([...'abcdefgh'].map(picture))
  const choose = (text: string, ...selected: string[]) =>
    chooseReferences(asked, text, { selection: new Set(selected) }).references
  const references = choose('左边的图更亮，还是右边的图？')
  const check = (graph: typeof asked) => () => checkReferences(graph, references)
  expect(references.assetIds).toHaveLength(8)
  expect(check(graphOf([...asked.nodes, picture('new')]))).not.toThrow()
  const another = updateNode(asked, 'a', item => ({ ...item, activeIndex: 1 }))
  expect(check(another)).toThrow('引用图片已变化')
  expect(check(graphOf(asked.nodes.slice(1)))).toThrow('引用图片已变化')

  // What is merely selected need not be what the question is about.
  const beside = choose('画一座雪山', 'a')
  expect([picturesOf(asked, beside), picturesOf(another, beside)]).toEqual([['a1'], ['a2']])
  const without = graphOf(asked.nodes.slice(1))
  for (const graph of [another, without]) {
    expect(() => checkReferences(graph, beside)).not.toThrow()
  }
  const named = { ...beside, addedNodeIds: ['a'] }
  expect(() => checkReferences(another, named)).toThrow('引用图片已变化')
  expect(() => checkReferences(without, named)).toThrow('引用已变化')
})

test('only a picture that the user has put there himself has to be seen, and no text beside a selected one', () => {
  const graph = graphOf([node('p', 'image-display', { assetId: '1' }), node('t', 'text-display')])
  const isChosen = (...addedNodeIds: string[]) =>
    hasChosenPictures(graph, { selectedNodeIds: ['p', 't'], addedNodeIds })
  expect([isChosen('t'), isChosen('t', 'p')]).toEqual([false, true])
})

test('a model that has to see one more picture gets it where a named one is compared with the whole canvas', () => {
  const pictures = Array.from({ length: 12 }, (_, at) =>
    node(`n${at}`, 'image-display', { assetIds: [`p${at}`] }),
  )
  const graph = graphOf(pictures)
  const pointed = { selection: new Set<string>(), added: ['n5'] }
  const { references } = chooseReferences(graph, '和画布上小狗那张对比一下', pointed)
  expect(references.assetIds).toHaveLength(8)
  expect(picturesWithThoseOf(graph, references, ['n0']).slice(0, 2)).toEqual(['p5', 'p0'])
})
