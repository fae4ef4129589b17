"""The Python functions of network.py in OpenVINO's form: the XML text of a network and its binary weights.

    openvino(lambda input: input + 0.5, input=[1, 4])
    openvino(lambda input, h: {'output': input + h, 'h_out': h + 1}, input=[1, 4], h=[1, 1])

Sums, products and constants only; that is what our stand-in for OpenVINO runs. Every shape is fixed.
"""
import inspect
from xml.etree import ElementTree as xml

from network import Input, Value, as_value

ELEMENT_TYPES = {'float32': 'f32', 'float16': 'f16', 'int64': 'i64'}
LAYER_TYPES = {'Add': 'Add', 'Mul': 'Multiply'}


def openvino(function, **shapes):
    """The datasets "model_graph" and "model_weights". The result is the output "output", or a dict of outputs."""
    kinds = {name: shapes[name] for name in inspect.signature(function).parameters}
    kinds = {name: kind if isinstance(kind, Input) else Input('float32', kind) for name, kind in kinds.items()}
    inputs = {name: Value(kind.dtype, name=name) for name, kind in kinds.items()}
    outputs = function(*inputs.values())
    outputs = outputs if isinstance(outputs, dict) else {'output': outputs}

    net = xml.Element('net', name='network', version='11')
    layers, edges = xml.SubElement(net, 'layers'), xml.SubElement(net, 'edges')
    weights = bytearray()
    places = {}  # where a value comes from: the ids of its layer and port

    def add_layer(kind, sources=(), data=None, result=None):
        """One layer that reads the sources; `result` is the name of what it gives."""
        layer = xml.SubElement(layers, 'layer', id=str(len(layers)), name=f'{kind}{len(layers)}', type=kind)
        if data:
            xml.SubElement(layer, 'data', data)
        if sources:
            ports = xml.SubElement(layer, 'input')
        for port, source in enumerate(sources):
            xml.SubElement(ports, 'port', id=str(port))
            xml.SubElement(edges, 'edge', {'from-layer': source[0], 'from-port': source[1],
                                           'to-layer': layer.get('id'), 'to-port': str(port)})
        if result:
            port = xml.SubElement(xml.SubElement(layer, 'output'), 'port', id=str(len(sources)))
            names = [name for name, value in {**inputs, **outputs}.items() if value.name == result]
            if names:
                port.set('names', ','.join(names))
            places[result] = layer.get('id'), port.get('id')

    def place(value):
        if value.name not in places and value.constant is not None:
            data = {'element_type': ELEMENT_TYPES[value.dtype], 'shape': _text(value.constant.shape or (1,)),
                    'offset': str(len(weights)), 'size': str(value.constant.nbytes)}
            weights.extend(value.constant.tobytes())
            add_layer('Const', data=data, result=value.name)
        elif value.name not in places:
            add_layer(LAYER_TYPES[value.node.operator], [place(used) for used in value.node.inputs], result=value.name)
        return places[value.name]

    outputs = {name: as_value(value) for name, value in outputs.items()}
    for name, kind in kinds.items():
        data = {'shape': _text(kind.shape), 'element_type': ELEMENT_TYPES[kind.dtype]}
        add_layer('Parameter', data=data, result=name)
    for value in outputs.values():
        add_layer('Result', [place(value)])
    return {'model_graph': xml.tostring(net), 'model_weights': bytes(weights)}


def _text(shape):
    return ','.join(map(str, shape))
