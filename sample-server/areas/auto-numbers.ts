/*
 * Serves fixed data on automatic numbering: the configurations, the dictionaries without their
 * entries, and the entries of one dictionary, which a caller asks for by an id from that list.
 */
import { call, existing, type Area } from '../calls.ts'
import {
  autoNumberConfigs,
  autoNumberDictionaries,
  productTypeConfig,
} from '../data/auto-numbers.ts'

export default (): Area => ({
  'autonumber/list': call(
    { power_type: 'integer', power_id: 'integer?', child_no: 'integer?' },
    ({ body }) => (body.power_type === 0 ? autoNumberConfigs() : [productTypeConfig]),
  ),

  'autonumber/dictionaries': call({}, () =>
    autoNumberDictionaries.map(({ id, dict_type, name, c_name }) => ({
      id,
      dict_type,
      name,
      c_name,
    })),
  ),

  'autonumber/dictionary-data': call(
    { dict_type: 'integer', dict_id: 'integer', dict_name: 'text' },
    ({ body }) => {
      // The id alone decides. dict_name is just for the message about an id that no dictionary
      // has.
      const dictionary = autoNumberDictionaries.find(({ id }) => id === body.dict_id)
      return existing(dictionary, `字典 ${body.dict_name}`, `dictionary ${body.dict_name}`).entries
    },
  ),
})
